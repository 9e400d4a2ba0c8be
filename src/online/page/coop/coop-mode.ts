/** Co-op Story: joining a friend's story, hosting one's own, and the public lobby. */
import { html, nothing, type TemplateResult } from "lit-html";
import { teko } from "../../../page/bridge.ts";
import { errorText } from "../../../page/errors.ts";
import { setMessage, showError } from "../../../page/message-bar.ts";
import { services } from "../../../page/services.ts";
import { formatRoomCode } from "../../../rules/room-code.ts";
import type { CoopRequest } from "../../../settings/together.ts";
import type { RoomState } from "../../coop/room-state.ts";
import type { TogetherSnapshot } from "../../coop/story-coop.ts";
import type { OnlineState } from "../../online-state.ts";
import type { CoopRow } from "../../rooms/room-rows.ts";
import { codeField, pressButton, sectionHead, switchRow } from "../buttons-and-fields.ts";
import { redraw } from "../page-state.ts";
import { coopLobby, lobbyList, lobbyRow, poll, refreshButton } from "../rooms/lobbies.ts";
import { gameName } from "../wording.ts";
import { coopRowWords, roomDetail } from "./coop-words.ts";

/**
 * Used both as the switch's label in `hostCard` and inside the empty lobby's text, so the words
 * the player is told to look for match the switch.
 */
const LISTED = "Show in public lobby";
const NO_COOP_ROOMS = `No public co-op rooms are open right now. Host your story with "${LISTED}" checked to list yours.`;
/**
 * Milliseconds, so "Copied!" stands for 1.6 seconds after the last copy.
 */
const COPIED_FOR = 1600;

/**
 * Null until the first `takeTogether`. The cards then draw as if there were no room and no running
 * game, and the lobby rows have no game or build of this player to compare with.
 */
let snapshot: TogetherSnapshot | null = null;
/**
 * Where the lobby switch stands, and what a host request carries. `setListed` changes it at once;
 * every snapshot taken overwrites it.
 */
let listed = false;
/**
 * What the code field shows unless the player is a guest. `join` writes it too, so a code taken
 * from a lobby row appears in the field and is still there to try again after a refusal.
 */
let typedCode = "";
/** Of the last code that was joined with. */
let refusal = "";
/** Runs while the Copy button says that it has copied. */
let copied: ReturnType<typeof setTimeout> | undefined;

/**
 * Takes pushes as well as answers to `askTogether`. Only the first snapshot may fill the code
 * field, and only an empty one; if later ones did, a code the player had cleared would come back.
 */
export function takeTogether(next: TogetherSnapshot): void {
  if (!snapshot) typedCode ||= formatRoomCode(next.code);
  snapshot = next;
  // A room under way has the last word: `??` lets its `false` through, so `next.listed` counts
  // only when no room is active.
  listed = next.active?.listed ?? next.listed;
  redraw();
}

/**
 * The number of the latest question. If question 1 is answered after question 2 was asked, its
 * `turn` is 1 while `asked` is 2, and the older answer is dropped.
 */
let asked = 0;

export async function askTogether(): Promise<void> {
  const turn = ++asked;
  const answer = await teko.togetherState().catch(() => null);
  if (answer && turn === asked) takeTogether(answer);
}

/** The answer comes only when the game closes; until then the pushes tell how the room stands. */
function playTogether(request: CoopRequest) {
  // Cleared before the request goes out, so what was said of the last try never stands beside the
  // new one.
  setMessage("");
  refusal = "";
  redraw();
  return teko.playTogether(request);
}

/**
 * `code` is what was typed, or a lobby row's code. A refusal goes to the join card, not to the
 * message bar, and stays there until the next request to join or host.
 */
function join({ setup }: OnlineState, code = typedCode): void {
  typedCode = code;
  playTogether({ mode: "join", code, name: setup.trainer }).catch((error) => {
    refusal = errorText(error);
    redraw();
  });
}

/**
 * `listed` changes before the answer comes, so a host request made meanwhile already carries the
 * new choice.
 */
function setListed(on: boolean): void {
  listed = on;
  teko.togetherListed(on).then(poll.refresh, showError);
}

/**
 * The timer's handle is also the flag that `roomUnderWay` reads for "Copied!". A second copy stops
 * the first timer, which would otherwise end the new "Copied!" too early.
 */
function copyCode(code: string): void {
  teko.togetherCopy(code).then(() => {
    clearTimeout(copied);
    copied = setTimeout(() => {
      // The handle of a timer that has run is still truthy, so without this the button would go on
      // saying "Copied!".
      copied = undefined;
      redraw();
    }, COPIED_FOR);
    redraw();
  }, showError);
}

/**
 * Changes nothing on the page by itself: the card goes back to its buttons when a snapshot comes
 * without an active room.
 */
const closeRoom = (): void => void teko.togetherStop().then(poll.refresh, () => {});

/**
 * A guest sees the code of the room they are in; a host sees what was last typed. The field is
 * read-only in both cases.
 */
const hostsCode = (state: OnlineState, room: RoomState | null) =>
  codeField({
    label: "Host's co-op code",
    placeholder: "KQ7-M2D",
    text: room && !room.hosting ? room.code : typedCode,
    fixed: room !== null,
    // Needs no redraw, since the input already shows the text.
    onInput: (text) => {
      typedCode = text;
    },
    // A read-only field still gets key presses, so Enter has to be stopped here: `??` reaches
    // `join` only when there is no room.
    onEnter: () => room ?? join(state),
  });

const joinByCode = (state: OnlineState, room: RoomState | null) =>
  html`<div class="coop-way">
    ${hostsCode(state, room)}
    ${pressButton({ label: "Join", off: room !== null, onPress: () => join(state) })}
  </div>`;

/** What became of a room that went by itself, for its host or for a guest. */
const roomGone = (hosting: boolean): string =>
  snapshot?.gone?.hosting === hosting ? snapshot.gone.text : "";

/**
 * The paragraph stays in the page and is hidden while empty, so a screen reader has the alert
 * region before any text is put into it.
 */
const problem = (id: string, text: string) =>
  html`<p id=${id} class="problem" role="alert" ?hidden=${!text}>${text}</p>`;

/**
 * A refusal of the last code goes before the news of a guest room that has gone, as both share one
 * line.
 */
const joinCard = (state: OnlineState, room: RoomState | null) =>
  html`<section id="coop-join" class="sheet coop-card">
    <h2>Join a friend's story <span class="badge">Guest</span></h2>
    <p class="muted">Enter the 6-character code from your friend's screen. Your own saves stay untouched.</p>
    ${room && !room.hosting ? roomUnderWay(room, hostsCode(state, room)) : joinByCode(state, room)}
    ${problem("coop-refusal", refusal || roomGone(false))}
    <p class="online-aside coop-foot">Matches your friend's game and version automatically — no port forwarding.</p>
  </section>`;

function host({ setup }: OnlineState): void {
  // Read before the request, because a snapshot that arrives before the answer may no longer tell
  // of the room that went.
  const again = roomGone(true) !== "";
  playTogether({ mode: "host", name: setup.trainer, listed })
    // A friend waits for the new code.
    .then((opened) => again && "code" in opened && copyCode(opened.code))
    .catch(showError);
}

/**
 * `live` changes only the words; the request `host` sends is the same with or without a running
 * game.
 */
const hostButton = (state: OnlineState, live: boolean, off: boolean) =>
  html`<div class="coop-way">
    ${pressButton({
      label: live ? "Open current save to co-op" : "Host game",
      style: off ? "" : "primary",
      off,
      onPress: () => host(state),
    })}
    <p class="online-aside">
      ${live ? "Opens a co-op room on your running save without restarting." : "Starts your save hosting and shows a co-op code to share."}
    </p>
  </div>`;

/**
 * `code` comes from the card: the read-only field for a guest, plain text for a host. Only a host
 * gets Close.
 */
const roomUnderWay = (room: RoomState, code: TemplateResult) =>
  html`<div class="coop-way coop-room">
    ${code}
    ${pressButton({ label: copied ? "Copied!" : "Copy", style: "small", onPress: () => copyCode(room.code) })}
    ${room.hosting ? pressButton({ label: "Close", style: "small", onPress: closeRoom }) : nothing}
    <p class="online-aside ${room.lost ? "lost" : ""}" role="status">${roomDetail(room)}</p>
  </div>`;

/**
 * A guest sees the host button turned off and no lobby switch. A host keeps the switch, so the
 * room can be listed or taken off the list while it stands.
 */
function hostCard(state: OnlineState, room: RoomState | null): TemplateResult {
  const liveGame = snapshot?.liveGame ?? null;
  const isGuest = room !== null && !room.hosting;
  const lobbySwitch = {
    label: LISTED,
    title:
      "Show your co-op room in the Open co-op rooms lobby below so anyone on the same game and version can join.",
    checked: listed,
    onChange: setListed,
  };
  return html`<section id="coop-host" class="sheet coop-card">
    <h2>Host your story ${liveGame ? html`<span class="badge good">${gameName(liveGame)} running</span>` : nothing}</h2>
    <p class="muted">
      Share your save live with a friend. While playing solo, you can also open a room from START → Settings → Co-op.
    </p>
    ${problem("coop-gone", roomGone(true))}
    ${room?.hosting ? roomUnderWay(room, html`<strong class="coop-code">${room.code}</strong>`) : hostButton(state, liveGame !== null, isGuest)}
    ${isGuest ? nothing : switchRow(lobbySwitch)}
  </section>`;
}

function coopRow(room: CoopRow, state: OnlineState): TemplateResult {
  // A null `state.build` is passed on as null, which gives the note about setting up the game.
  // Without a snapshot there is nothing to compare, and so no note.
  const { host, waiting, note, line, title } = coopRowWords(
    room,
    snapshot && { game: snapshot.game, build: state.build && snapshot.build },
  );
  // One room or battle at a time: the button is off during either, as well as for a room that is
  // full or that doesn't fit.
  const off = Boolean(snapshot?.active || state.battle || !waiting || note);
  return lobbyRow({
    name: html`${host} <span class="badge ${room.game === "xd" ? "of-xd" : ""}">${gameName(room.game)}</span>`,
    line,
    waiting,
    reason: note ?? undefined,
    button: pressButton({
      label: waiting ? "Join" : "In game",
      spoken: waiting ? `Join ${host}'s story` : undefined,
      title,
      off,
      onPress: () => join(state, formatRoomCode(room.code)),
    }),
  });
}

/**
 * The player's own room goes before the lobby's count. Of three rooms with two waiting it says "2
 * open"; with none waiting, or before the lobby was read, there is no badge.
 */
export function coopBadge() {
  if (snapshot?.active) return html`<span class="badge good">Live</span>`;
  const open = coopLobby.rows?.filter(({ status }) => status === "waiting").length;
  return open ? html`<span class="badge">${open} open</span>` : nothing;
}

/**
 * Both cards get the same room, and each shows it only if the role is its own: the host card when
 * this player hosts, the join card otherwise.
 */
export const coopMode = (state: OnlineState): TemplateResult =>
  html`<div class="online-column">
    <div class="coop-cards">${joinCard(state, snapshot?.active ?? null)}${hostCard(state, snapshot?.active ?? null)}</div>
    <section id="coop-rooms" aria-label="Open co-op rooms">
      ${sectionHead("Open co-op rooms", refreshButton("Check for public co-op rooms now"))}
      ${lobbyList(coopLobby, NO_COOP_ROOMS, (room) => coopRow(room, state))}
    </section>
    <div class="coop-split">
      <i class="icon icon-gamepad"></i>
      <p><strong>Local split-screen:</strong> Playing on the same computer? Just press START on Player 2's controller in the field.</p>
      ${pressButton({ label: "Split-screen settings →", style: "small", onPress: () => services.tekoOpenSplitSettings() })}
    </div>
  </div>`;
