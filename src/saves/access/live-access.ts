import { randomBytes } from "node:crypto";
import type { GameId } from "../../settings/games.ts";
import type { SaveContext } from "../model/context.ts";
import { holds } from "../model/places.ts";
import { FIRST_PLACE, type PokemonIdentity, type PokemonPlace } from "../pokemon/identity.ts";
import type { LiveGame } from "./live-game.ts";
import { type ArriveOptions, type CommandResult, failed, poolFor, type SaveAccess } from "./save-access.ts";

/** How long a command waits for the game to reach a safe moment. */
export const COMMAND_TIMEOUT_MS = 600_000;
const COMMAND_POLL_MS = 250;
/** How long a command that was given up on waits for the game to say so. */
export const CANCEL_WAIT_MS = 30_000;
/** A game that is carrying out a command gets at least this much longer. */
const BUSY_GRACE_MS = 2000;

const NOT_LOADED = "Load your save in the game first.";

type LiveOptions = {
  game: GameId;
  live: LiveGame;
  /** Of the save on the card, when there is one. */
  cardTrainerId?: number | null;
  /** A command has to wait for a safe moment; called once for each that does. */
  onWaiting?: () => void;
};

const hex = (number: number): string => (number >>> 0).toString(16);
const hexOf = (bytes: Uint8Array): string => Buffer.from(bytes).toString("hex");

function wordsFor({ species, rnd, trainer }: PokemonIdentity, place?: PokemonPlace | null): string {
  const { area, box, slot } = place ?? FIRST_PLACE;
  return [area, ...[box, slot, species, rnd, trainer].map(hex)].join(" ");
}

/** The game's answer; null when the time is up, and "unknown" when the connection that had the command ends. */
async function answerTo(live: LiveGame, id: string, patience: number, onUnsafe: () => void) {
  const connection = live.link.socket;
  for (let deadline = performance.now() + patience; ; await live.pause(COMMAND_POLL_MS)) {
    const result = live.result(id);
    if (result) return result;
    if (!live.linked || live.link.socket !== connection) return failed("unknown");
    const head = live.current()?.head;
    if (head?.busy) deadline = Math.max(deadline, performance.now() + BUSY_GRACE_MS);
    else if (!head?.safe || !head.canSave) onUnsafe();
    if (performance.now() >= deadline) return null;
  }
}

async function send({ live, onWaiting }: LiveOptions, lines: readonly string[]): Promise<CommandResult> {
  const id = randomBytes(8).toString("hex");
  let told = false;
  const tellOnce = (): void => {
    if (!told) onWaiting?.();
    told = true;
  };
  live.expect(id);
  try {
    live.link.send("command", {}, Buffer.from(`id ${id}\n${lines.join("\n")}\n`));
    const result = await answerTo(live, id, COMMAND_TIMEOUT_MS, tellOnce);
    if (result) return result;
    live.link.send("cancel", { id });
    const last = await answerTo(live, id, CANCEL_WAIT_MS, tellOnce);
    if (!last) {
      live.unanswered = id;
      return failed("unknown");
    }
    return !last.ok && last.code === "cancelled" ? failed("timeout") : last;
  } finally {
    live.forget(id);
  }
}

/** A save reached through its running game, which makes each change at a safe moment and saves. */
export function liveAccess(options: LiveOptions): SaveAccess {
  const { game, live, cardTrainerId = null } = options;

  /** The save in the game's memory, when it is the one that trades are about. */
  function ownSave(): SaveContext {
    const { head, ctx } = live.current() ?? {};
    if (!head?.loaded || !ctx) throw new Error(NOT_LOADED);
    if (cardTrainerId !== null && cardTrainerId >>> 0 !== head.trainerId) {
      throw new Error("The game is playing a game that isn't saved yet. Save it in the game first.");
    }
    return ctx;
  }

  // The checks wait for the command's turn: the game may have been reset meanwhile.
  const command = (lines: readonly string[], sendFirst?: () => void): Promise<CommandResult> =>
    live.exclusive(async () => {
      if (!live.linked) return failed("timeout");
      ownSave();
      sendFirst?.();
      return send(options, lines);
    });

  const partnerLines = (partner?: number): string[] =>
    partner && live.link.has("trade-partner.1") ? [`partner ${hex(partner)}`] : [];

  const evolve = (identity: PokemonIdentity, place?: PokemonPlace | null, partner?: number) =>
    command([`evolve ${wordsFor(identity, place)}`, ...partnerLines(partner)]);

  function arrive(identity: PokemonIdentity, place?: PokemonPlace | null, given: ArriveOptions = {}) {
    const { evolve = false, partner, lines = [], art = [] } = given;
    const first = `arrive ${wordsFor(identity, place)} ${Number(evolve)}`;
    return command([first, ...(evolve ? partnerLines(partner) : []), ...lines], () => {
      for (const [slot, picture] of art.entries()) {
        if (picture) live.link.send("art", { slot, w: picture.width, h: picture.height }, picture.rgba);
      }
    });
  }

  return {
    game,
    mode: "live",
    pool: poolFor(game),
    laterSpecies: live.link.has("shadowtrade-species.1"),
    read() {
      const { head, model, ctx } = live.current() ?? {};
      return head && model && ctx ? { model, ctx, head } : null;
    },
    has(identity) {
      // A wrong "no" would tell a trade that its Pokémon has left, a wrong "yes" that it needn't keep it.
      if (live.unanswered) throw new Error("The game hasn't said yet how its last trade went.");
      return holds(ownSave(), identity);
    },
    watch(seen) {
      const onPicture = (): void => {
        const ctx = live.current()?.ctx;
        if (ctx) seen(ctx);
      };
      live.link.on("message:live", onPicture);
      return () => void live.link.off("message:live", onPicture);
    },
    take: (identity, place) => command([`take ${wordsFor(identity, place)}`]),
    give: (data, record) => command([`give ${hexOf(data)}${record ? ` record ${hexOf(record)}` : ""}`]),
    restore: (data) => command([`return ${hexOf(data)}`]),
    tradeTake: (identity, place) => command([`trade-take ${wordsFor(identity, place)}`]),
    tradeGive: (data) => command([`trade-give ${hexOf(data)}`]),
    ...(live.link.has("evolve.1") && { evolve }),
    ...(live.link.has("arrive.1") && { arrive }),
  };
}
