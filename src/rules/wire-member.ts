import { wholeWithin } from "./values.ts";

/**
 * The one form in which a party member goes through a room to both players' games, in Colosseum's numbering:
 * species, personality, trainer ID, ball, ability slot, item, friendship, four moves each with its PP Ups,
 * six IVs, six EVs, and last the nickname in hexadecimal.
 */
export type WireMember = [...numbers: number[], nickname: string];

export const WIRE_NUMBERS = 27;
export const PARTY_SIZE = 6;
/** In a party's list of forced looks. */
const NO_VARIANT = -1;

/** The game lets an EV reach 255, which gives the same stat; later rules allow no more than this. */
const EV_MOST = 252;
const NO_NICKNAME = "-";

type Numbers = "species" | "rnd" | "trainer" | "ball" | "ability" | "item" | "friendship";

export type MemberFields = Record<Numbers, number> & {
  /** Each move with its PP Ups. */
  moves: readonly (readonly [number, number])[];
  ivs: readonly number[];
  evs: readonly number[];
  nickname: string;
};

export function wireOf(member: MemberFields): WireMember {
  const { species, rnd, trainer, ball, ability, item, friendship, moves, ivs, evs, nickname } = member;
  const units = nickname.split("").map((unit) => unit.charCodeAt(0).toString(16).padStart(4, "0"));
  return [
    ...[species, rnd, trainer, ball, ability, item, friendship],
    ...[0, 1, 2, 3].flatMap((slot) => moves[slot] ?? [0, 0]),
    ...ivs,
    ...evs.map((ev) => Math.min(ev, EV_MOST)),
    units.join("") || NO_NICKNAME,
  ];
}

/**
 * Whether what a room or a replay gives for a slot has a member's shape. The game checks the values, but would follow a
 * command of its own texts (ffff) in the nickname.
 */
export function validWireMember(member: unknown, species: unknown): member is WireMember {
  if (!Array.isArray(member) || member.length !== WIRE_NUMBERS + 1 || member[0] !== species) return false;
  const nickname: unknown = member[WIRE_NUMBERS];
  return (
    member.slice(0, WIRE_NUMBERS).every((value) => wholeWithin(value, 0, 0xffffffff, -1) >= 0) &&
    typeof nickname === "string" &&
    /^(-|((?!ffff)[0-9a-f]{4}){1,10})$/.test(nickname)
  );
}

export const variantOf = (value: unknown): number => wholeWithin(value, 0, 255, NO_VARIANT);

export function memberLine(side: number, slot: number, member: WireMember, variant?: unknown): string {
  const look = variantOf(variant);
  return ["member", side, slot, ...member, ...(look === NO_VARIANT ? [] : [`look=${look}`])].join(" ");
}

/** A party's forced looks; nothing for one without any, which then sends nothing new. */
export function wireVariants(members: readonly { variant?: number | null }[]): number[] | undefined {
  const variants = members.map(({ variant }) => variantOf(variant));
  return variants.some((variant) => variant !== NO_VARIANT) ? variants : undefined;
}
