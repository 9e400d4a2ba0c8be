/** The open battle rooms, and the way into one by its code. */
import { html, nothing, type TemplateResult } from "lit-html";
import { tekoUpdateFlow } from "../../../integrations/updates/page/entry.ts";
import { teko } from "../../../page/bridge.ts";
import { counted } from "../../../page/counted.ts";
import type { RoomRules } from "../../../rules/formats.ts";
import type { OnlineState } from "../../online-state.ts";
import type { Fit } from "../../rooms/online-versions.ts";
import type { RoomRow } from "../../rooms/room-rows.ts";
import { codeField, pressButton, sectionHead } from "../buttons-and-fields.ts";
import { enterRoom, isBusy } from "../page-state.ts";
import { partyCount, partyProblems } from "../parties/chosen-party.ts";
import { battleLobby, lobbyList, lobbyRow, refreshButton } from "./lobbies.ts";
import { CANNOT_WATCH, type Standing, standingOf, versionsLine } from "./room-standing.ts";

const NO_ROOMS = "No rooms are open. Create one and wait for a challenger.";

/**
 * Kept outside the drawing so that a redraw puts the typed text back. Join, Watch and Enter all
 * read it.
 */
let typedCode = "";

/**
 * The call is passed as a function, so the request starts when enterRoom runs it and not before.
 */
const joinRoom = (code: string): void => void enterRoom(() => teko.onlineJoin(code));
const watchRoom = (code: string): void => void enterRoom(() => teko.onlineWatch(code));

/**
 * One entry for each action a standing can have, so a new action won't compile until it is handled
 * here. Updating doesn't enter the room; it offers the update, with the detail as its lead if
 * there is no summary.
 */
const ACTIONS: Record<Standing["action"], (room: RoomRow, fit: Fit) => void> = {
  Join: ({ code }) => joinRoom(code),
  Watch: ({ code }) => watchRoom(code),
  "Update to join": ({ name }, { summary, detail }) =>
    tekoUpdateFlow.offer({
      eyebrow: "UPDATE TO BATTLE",
      title: `Update to battle ${name}`,
      lead: summary ?? detail,
      warn: `${name}'s room might fill up while you update. Once it's done, find it on the Battles tab.`,
    }),
};

/**
 * Capitalises the first letter of the short text, since it starts the line here. Just the "newer"
 * direction is marked as a warning.
 */
const versionNote = ({ short, detail, direction }: Fit) =>
  html`<p class="row-note">
    <strong class=${direction === "newer" ? "warns" : ""}>${short.charAt(0).toUpperCase() + short.slice(1)}</strong> · ${detail}
  </p>`;

function roomRow(room: RoomRow, standing: Standing): TemplateResult {
  const { fit, action, actionTitle, off } = standing;
  // The standing is spread first, so the fields named after it win. It brings what isn't set here,
  // such as the row's line.
  return lobbyRow({
    ...standing,
    name: room.name,
    waiting: room.status === "waiting",
    note: fit.ok ? nothing : versionNote(fit),
    button: pressButton({
      label: action,
      spoken: `${action} ${room.name}'s room`,
      title: actionTitle,
      off,
      // The label and what pressing does come from the same action, so they can't drift apart.
      onPress: () => ACTIONS[action](room, fit),
    }),
  });
}

function byCode(state: OnlineState): TemplateResult {
  // Makes a handler that reads the code when it is pressed, not when it was drawn, as typing
  // doesn't redraw. A code that is empty or all spaces does nothing.
  const withCode = (enter: (code: string) => void) => () => typedCode.trim() && enter(typedCode);
  // Being busy turns off Join, whereas Watch is off only while there is a battle.
  const busy = isBusy(state);
  return html`${codeField({
    label: "Room code",
    placeholder: "Room code",
    text: typedCode,
    onInput: (text) => {
      typedCode = text;
    },
    onEnter: withCode(joinRoom),
  })}
  ${pressButton({ label: "Join", style: "small", title: state.ready ?? undefined, off: busy, onPress: withCode(joinRoom) })}
  ${pressButton({
    label: "Watch",
    style: "small",
    title: state.spectateSupported ? "Watch this room's battle" : CANNOT_WATCH,
    off: state.battle !== null,
    onPress: withCode(watchRoom),
  })}`;
}

/** Most rooms play one of a few sets of rules, and the party is checked against each only once. */
function partyChecker(state: OnlineState): (rules: RoomRules) => string[] {
  // Made anew for each drawing of the pane, so a change of party or state can't leave old answers
  // behind.
  const checked = new Map<string, string[]>();
  return (rules) => {
    // Rules arrive as separate objects for each room, so they are compared by their text. Ten
    // rooms with the same rules need one check of the party.
    const key = JSON.stringify(rules);
    // An empty list means no problems and is an answer too. The ?? keeps it, so a party that fits
    // isn't checked again for each room.
    const problems = checked.get(key) ?? partyProblems(state, rules);
    checked.set(key, problems);
    return problems;
  };
}

/**
 * Neither an unanswered list nor an empty one gets a badge, since undefined and 0 are both falsy.
 */
export function roomsBadge() {
  const count = battleLobby.rows?.length;
  return count ? html`<span class="badge">${counted(count, "room")}</span>` : nothing;
}

export function roomsPane(state: OnlineState): TemplateResult {
  // Worked out once and handed to standingOf for each room, so that all rows of a drawing share
  // the party count and the checker's memory.
  const player = { ...state, partyCount: partyCount(state), problemsWith: partyChecker(state) };
  return html`<section id="online-rooms" aria-label="Open rooms">
    ${sectionHead(
      "Open rooms",
      html`${refreshButton("Check for new rooms and the online count now")}
        <span class="by-code" role="group" aria-label="By code">${byCode(state)}</span>`,
    )}
    <p class="online-aside">${versionsLine(state.mine)}</p>
    ${state.ready && state.build ? html`<p class="note warning">${state.ready}</p>` : nothing}
    ${lobbyList(battleLobby, NO_ROOMS, (room) => roomRow(room, standingOf(room, player)))}
  </section>`;
}
