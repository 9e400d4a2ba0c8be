/** The trade window in a trade room. */
import { html, type TemplateResult } from "lit-html";
import { evolutionName } from "../../../page/dex.ts";
import type { OnlineTradesView, TradeRoomView } from "../../../trades/online/online-view.ts";
import { gameLabel } from "../names.ts";
import { held, redraw } from "../page-state.ts";
import { evolvePill, offerScale } from "../sheet/offer-body.ts";
import { offerCard, type Vacancy } from "./card.ts";
import { onlineOverlay } from "./online-overlay.ts";
import { footStatus, readyText, refusalOf, theirGame } from "./online-words.ts";
import { clearRefusal, picker } from "./picker.ts";
import { askOnline, session } from "./session.ts";
import { tradeWindow } from "./window.ts";

const COPIED_MS = 1500;

type CopyButton = "bar" | "card";
/**
 * The buttons that read "Copied!" at the moment. It lives outside the drawing because each redraw
 * builds the buttons anew.
 */
let copied: CopyButton[] = [];
let copiedTimer: number | undefined;

function copyCode(code: string | null, from: CopyButton): void {
  navigator.clipboard.writeText(code ?? "").catch(() => {});
  // The bar's button answers to either press, while the card's answers only to its own.
  copied = ["bar", from];
  redraw();
  // A second press starts the time anew. With presses at 0 and 1000 ms the label goes back at 2500
  // ms, where the first timer would have cut it short at 1500.
  clearTimeout(copiedTimer);
  copiedTimer = window.setTimeout(() => {
    copied = [];
    redraw();
  }, COPIED_MS);
}

/**
 * The code can be missing, and then dots stand in its place.
 */
const codeToCopy = ({ code }: TradeRoomView, where: CopyButton) =>
  html`<span class="trade-code">
    <strong>${code ?? "…"}</strong>
    <button type="button" class="small" title="Copy the trade code" @click=${() => copyCode(code, where)}
      >${copied.includes(where) ? "Copied!" : "Copy"}</button>
  </span>`;

const readyPill = (ready?: boolean) =>
  html`<span class="badge ${ready ? "good" : ""}">${ready ? "Ready ✓" : "Not ready"}</span>`;

/**
 * Shows the player's own offer. Its problem comes from the other side, as the reason their game
 * refused it, and is wrapped in a list because the card judges its frame by the list's length.
 */
function ownCard(room: TradeRoomView, scale: number): TemplateResult {
  const { you, game, connection } = room;
  return offerCard({
    presence: connection === "connected" ? "here" : "away",
    name: you?.name ? `You · ${you.name}` : "You",
    tag: gameLabel(game),
    ready: you?.ready,
    corner: readyPill(you?.ready),
    summary: you?.offer?.summary,
    problems: you?.refusedBecause ? [`${theirGame(room)} can't take it: ${you.refusedBecause}`] : [],
    scale,
    sharedOnline: true,
    vacancy: {
      line: "Pick a Pokémon to offer",
      sentence: "Choose one from your party or boxes on the left. You can change it until you both ready up.",
    },
  });
}

/**
 * Tells three cases apart, and their order matters: nobody in the room, someone whose connection
 * dropped but who still has their place, and someone connected who hasn't picked.
 */
function theirVacancy(room: TradeRoomView): Vacancy {
  const { peer } = room;
  if (!peer?.here) {
    return {
      line: "Waiting for someone to join",
      control: codeToCopy(room, "card"),
      sentence: "Send this code to the player you're trading with. It works from Colosseum or XD.",
    };
  }
  if (!peer.present) {
    return {
      line: `${peer.name || "They"} lost their connection`,
      sentence: "Waiting for them to come back…",
    };
  }
  return {
    line: peer.name ? `${peer.name} is choosing…` : "They are choosing…",
    sentence: "Their Pokémon shows here as soon as they pick it.",
  };
}

function theirCard(room: TradeRoomView, scale: number): TemplateResult {
  // A peer who isn't here counts as no peer at all, so a name or offer still on the room's record
  // doesn't stay on the card.
  const peer = room.peer?.here ? room.peer : null;
  const into = peer?.offer?.evolvesInto;
  // The other player shows as "here" only while both connections hold. When our own is down we
  // can't know about theirs, so the card falls back to "away".
  return offerCard({
    presence: peer ? (peer.present && room.connection === "connected" ? "here" : "away") : "none",
    name: peer ? peer.name || "The other player" : "Waiting for a player",
    tag: peer?.game ? gameLabel(peer.game) : null,
    ready: peer?.ready,
    corner: readyPill(peer?.ready),
    summary: peer?.offer?.summary,
    problems: peer?.offer?.problems ?? [],
    scale,
    pill: into ? evolvePill(into, `Evolves into ${evolutionName(into)} on arrival`) : null,
    vacancy: { ...theirVacancy(room), waiting: true },
  });
}

/**
 * Offers come only from the save of the room's game. Each click sends its place to the room, and
 * the offer marked in the grid is the one the room reports back.
 */
function ownPicker({ game, you, trade, last }: TradeRoomView): TemplateResult {
  // A room stays with the game it was opened for, and a place means a Pokémon of that game's save.
  const otherChosen = held.view !== null && held.view.game !== game;
  // With another game chosen the picker gets no save, so nothing can be clicked that would point
  // into the wrong one.
  const save = otherChosen ? null : (held.view?.model ?? null);
  const hint = you?.offer ? "Click another to offer it instead." : "Click a Pokémon to offer it.";
  return picker({
    title: "Your Pokémon",
    save,
    picked: trade ? null : you?.offer?.place,
    underWay: trade !== null,
    hint: otherChosen
      ? `This room trades from your ${gameLabel(game)} save: choose that game on the Play page to pick.`
      : hint,
    // The whole party goes along because the rule about the last Pokémon able to battle can't be
    // judged from one alone.
    refusalOf: (pokemon) => refusalOf(pokemon, save?.party ?? []),
    onPick(place) {
      // Picking for the next trade also puts away the result of the last one, which would
      // otherwise still lie over the window.
      if (last) session.dismissed = last.tradeId;
      void askOnline("offer", place);
    },
  });
}

/**
 * An offer of null withdraws the current one. The refusal goes too, as it was about an earlier
 * click.
 */
function takeBack(): void {
  clearRefusal();
  void askOnline("offer", null);
}

/**
 * Puts the room's state into the shared window. Leaving, taking back and readying all stop while a
 * trade runs, and a failed request takes the foot's place until it is cleared.
 */
export function onlineWindow(view: OnlineTradesView, room: TradeRoomView): TemplateResult {
  const { you, peer, canReady } = room;
  // Live is about the player's own game on this computer, not about the room's connection.
  const live = held.view?.source === "live";
  const underWay = room.trade !== null;
  const ready = you?.ready ?? false;
  const scale = offerScale([you?.offer?.summary, peer?.offer?.summary]);
  const failure = session.failure.online;
  // The confirm button is a toggle. Getting ready needs canReady, but taking it back doesn't, so a
  // ready player isn't stuck when canReady turns false.
  return tradeWindow({
    title: html`<h1 class="kicker">Trade code</h1>${codeToCopy(room, "bar")}`,
    secondStep: "Ready",
    offers: [you?.offer, peer?.offer].filter(Boolean).length,
    underWay,
    picker: ownPicker(room),
    cards: [ownCard(room, scale), theirCard(room, scale)],
    overlay: onlineOverlay({ view, room, live }),
    foot: failure ? { text: failure, problem: true } : footStatus(room, live),
    leave: {
      text: "Leave room",
      title: underWay && "You can leave once the trade is done",
      disabled: underWay,
      onPress: () => askOnline("leave"),
    },
    takeBack: you?.offer && !underWay ? { text: "Take back", onPress: takeBack } : null,
    confirm: {
      text: readyText(room),
      title: ready && "Take your ready back",
      // Without the connection the press would be lost.
      disabled: underWay || room.connection === "reconnecting" || (!ready && !canReady),
      pressed: ready && !underWay,
      // Ready carries the hash of their offer as it was drawn, so the request names the very offer
      // the player was looking at. Unready needs none.
      onPress: () => (ready ? askOnline("unready") : askOnline("ready", peer?.offer?.hash)),
    },
  });
}
