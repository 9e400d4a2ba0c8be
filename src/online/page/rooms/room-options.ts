/** The room that the player makes: its options, each saved as it changes, and why it can't be made. */
import { html, nothing, type TemplateResult } from "lit-html";
import { teko } from "../../../page/bridge.ts";
import type { Option } from "../../../page/parts/choice.ts";
import {
  BATTLE_TIMES,
  BEST_OF,
  type FormatId,
  type RoomRules,
  TURN_TIMES,
  withoutTimers,
} from "../../../rules/formats.ts";
import { describe } from "../../../rules/rooms/room-words.ts";
import { PARTY_SIZE, roomRules } from "../../../settings/online-setup.ts";
import { teamData } from "../../../teams/page/team-data.ts";
import type { OnlineState } from "../../online-state.ts";
import { choice, pressButton, sectionHead, switchRow } from "../buttons-and-fields.ts";
import { changeSetup, enterRoom, isBusy, redraw } from "../page-state.ts";
import { partyCount, partyProblems, withBattleRules } from "../parties/chosen-party.ts";
import { changeRule, closeChanges, formatSummary, LEVEL_OPTIONS } from "./format-changes.ts";
import { mechanicsFold } from "./mechanics-fold.ts";

const NO_FORMATS = "Update the game from the Play page for Quarn Colosseum, Hoenn Stadium and Gen 3 OU.";

/**
 * The const assertion keeps each key as its literal name, which lets timerChoices read rules[key]
 * and pass the key to changeRule with their types intact.
 */
const TIMERS = [
  {
    key: "turnTime",
    label: "Turn timer",
    spoken: "Seconds for each choice",
    unit: "seconds",
    times: TURN_TIMES,
  },
  {
    key: "battleTime",
    label: "Battle timer",
    spoken: "Minutes for the whole battle",
    unit: "minutes",
    times: BATTLE_TIMES,
  },
] as const;

/**
 * Turns the create button off from the press until enterRoom is done, so a second press can't ask
 * for another room.
 */
let creating = false;

async function createRoom(): Promise<void> {
  creating = true;
  // The request carries no options, because each one was already saved through changeSetup when it
  // was changed.
  await enterRoom(() => teko.onlineCreate());
  creating = false;
  // The flag is no part of the page's state, so clearing it needs a redraw of its own to bring the
  // button back.
  redraw();
}

/**
 * Gives the first reason that applies, or null if the room can be made. The cheap checks come
 * before the party is gone through in full.
 */
function blockedLine(state: OnlineState, rules: RoomRules): string | null {
  // This can be null while busy, so the pane asks isBusy again for the button instead of trusting
  // this text alone.
  if (isBusy(state)) return state.ready;
  const count = partyCount(state);
  // With a size of 6 and 4 Pokémon that can battle, a casual room suggests playing 3 each, while
  // another format just states both numbers.
  if (rules.size > count) {
    return rules.format === "casual"
      ? `Your Story party has ${count} Pokémon that can battle: choose 3 each to create a room.`
      : `This format plays ${rules.size} Pokémon each, and your Story party has ${count} that can battle.`;
  }
  // Without team data the party isn't checked here, and so no problems are reported.
  const problems = teamData() ? partyProblems(state, rules) : [];
  if (problems.length) return `Your party can't play ${describe(rules).name}: ${problems.join(" ")}`;
  return rules.format === "casual" || state.rulesSupported ? null : NO_FORMATS;
}

/**
 * Unsupported formats stay in the list but are switched off, with the reason as the tooltip.
 * Casual can be chosen either way.
 */
const formatChoice = ({ setup, rulesSupported }: OnlineState) =>
  choice<FormatId>({
    label: "Format",
    title: rulesSupported ? undefined : NO_FORMATS,
    value: setup.format,
    options: [
      ["casual", "Casual"],
      ["quarn", "Quarn Colosseum (doubles)", !rulesSupported],
      ["hoenn", "Hoenn Stadium (singles)", !rulesSupported],
      ["gen3ou", "Gen 3 OU (6 on 6)", !rulesSupported],
    ],
    onChange(format) {
      // Comes before the change of setup, so that what is drawn for the new format has its fields
      // folded.
      closeChanges();
      changeSetup({ format });
    },
  });

const gamesChoice = ({ setup }: OnlineState) =>
  choice({
    label: "Games",
    value: setup.bestOf,
    options: BEST_OF.map((games): Option<number> => [games, games > 1 ? `Best of ${games}` : "One battle"]),
    onChange: (bestOf) => changeSetup({ bestOf }),
  });

function rulesChoice(state: OnlineState): TemplateResult {
  // With crossplay on and another build to play against, the newer rules need
  // crossPlatinumSupported as well as this game's own support. Turning crossplay off lifts that
  // limit.
  const ownOnly = state.setup.crossplay && state.crossBuild !== null && !state.crossPlatinumSupported;
  return choice({
    label: "Rules",
    value: state.setup.battleRules,
    options: [
      [3, `${state.game} (Gen 3)`],
      [4, "Diamond and Pearl (Gen 4)", ownOnly || !state.platinumSupported],
      [6, "X and Y (Gen 6)", ownOnly || !state.mechanicsSupported],
    ],
    // Changing the rules can touch more than one setting, so withBattleRules works out the change
    // from the whole state.
    onChange: (rules) => changeSetup(withBattleRules(state, rules)),
  });
}

/**
 * Shown for the casual format alone; the others have level and size among the fields of their
 * summary. Playing 6 each is off while fewer than a full party can battle, which leaves 3.
 */
const casualChoices = (state: OnlineState) => [
  choice({
    label: "Level",
    value: state.setup.level,
    options: LEVEL_OPTIONS,
    onChange: (level) => changeSetup({ level }),
  }),
  choice({
    label: "Battle",
    value: state.setup.size,
    options: [
      [6, "6 Pokémon each", partyCount(state) < PARTY_SIZE],
      [3, "3 Pokémon each"],
    ],
    onChange: (size) => changeSetup({ size }),
  }),
];

/**
 * The value in force is added to the usual times, as it may not be among them and the choice would
 * then have nothing to show. The set drops it again if it is. Sorting by number is needed because
 * the default sorts as text, with 120 before 30; it also puts 0, shown as "Off", first.
 */
const timerChoices = ({ timersSupported }: OnlineState, rules: RoomRules) =>
  TIMERS.map(({ key, label, spoken, unit, times }) =>
    choice({
      label,
      spoken,
      title: timersSupported ? undefined : "Update the game from the Play page for turn and battle timers.",
      disabled: !timersSupported,
      value: rules[key],
      options: [...new Set([...times, rules[key]])]
        .sort((a, b) => a - b)
        .map((time): Option<number> => [time, time ? `${time} ${unit}` : "Off"]),
      // For casual this lands in the setup itself, and for another format among its changes, so
      // each format can have timers of its own.
      onChange: (time) => changeRule(key, time),
    }),
  );

const crossSwitch = (checked: boolean) =>
  switchRow({
    label: "Colosseum and XD players can join",
    title: "The other player can be playing Pokémon Colosseum or Pokémon XD.",
    checked,
    // Besides the setting, this records that the player chose it, which tells a choice from a
    // default.
    onChange: (crossplay) => changeSetup({ crossplay, crossplayChosen: true }),
  });

export function optionsPane(state: OnlineState): TemplateResult {
  const { setup } = state;
  // Without timer support the rules are drawn and checked with the timers taken out, while the
  // saved setup keeps its times.
  const rules = state.timersSupported ? roomRules(setup) : withoutTimers(roomRules(setup));
  const casual = rules.format === "casual";
  const blocked = blockedLine(state, rules);
  // Each part is needed: blocked can be null while busy, and creating covers the time in which the
  // request is under way.
  const off = creating || isBusy(state) || blocked !== null;
  // The warning is hidden when it would repeat state.ready, though the button still has it as its
  // tooltip. The format's summary takes the place of the casual choices, so just one of the two is
  // drawn.
  return html`<section id="online-options" aria-label="Your room">
    ${sectionHead("Your room", pressButton({ label: "Create room", style: "primary", off, title: blocked ?? undefined, onPress: () => void createRoom() }))}
    <p id="online-blocked" class="note warning" ?hidden=${!blocked || blocked === state.ready}>${blocked}</p>
    <div class="rows">
      <div class="option-grid">
        ${formatChoice(state)} ${rulesChoice(state)} ${gamesChoice(state)} ${casual ? casualChoices(state) : nothing}
        ${timerChoices(state, rules)}
      </div>
      ${casual ? nothing : formatSummary(rules)} ${mechanicsFold(state, rules)}
      ${switchRow({ label: "Show on the room list", checked: setup.listed, onChange: (listed) => changeSetup({ listed }) })}
      ${state.crossBuild ? crossSwitch(setup.crossplay) : nothing}
    </div>
  </section>`;
}
