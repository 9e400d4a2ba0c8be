/** A competitive format's summary, and the player's changes to it. */
import { html, nothing, type TemplateResult } from "lit-html";
import { element, showUnfolded } from "../../../page/dom.ts";
import type { Option } from "../../../page/parts/choice.ts";
import {
  changes,
  FORMATS,
  type FormatSettings,
  LEVELS,
  type RoomRules,
  SIZES,
} from "../../../rules/formats.ts";
import { describe, rulesText } from "../../../rules/rooms/room-words.ts";
import { cleanCustom } from "../../../settings/online-setup.ts";
import { checkBox, choice, pressButton } from "../buttons-and-fields.ts";
import { changeSetup, redraw } from "../page-state.ts";

/**
 * Ties the lists below to real settings: a key that the format's settings lack won't compile.
 */
type Setting = keyof FormatSettings;

/**
 * Pairs of value and label. The casual setup's level choice uses the same list.
 */
export const LEVEL_OPTIONS = LEVELS.map((level): Option<number> => [level, `Level ${level}`]);

/**
 * Built for each set of rules because one choice hangs on two others: the sizes offered depend on
 * single or double battles, and their words on team preview. Size 3 reads "Bring 6, pick 3" with
 * preview and "3 each" without.
 */
const choicesFor = ({ battle, preview }: RoomRules): [Setting, string, Option<string | number>[]][] => [
  ["level", "Level", LEVEL_OPTIONS],
  [
    "battle",
    "Battle",
    [
      ["single", "Single battles"],
      ["double", "Double battles"],
    ],
  ],
  [
    "size",
    "Pokémon each",
    SIZES[battle].map((size) => [size, preview ? `Bring 6, pick ${size}` : `${size} each`]),
  ],
  [
    "pool",
    "Pokémon",
    [
      ["restricted", "No box legendaries or mythical"],
      ["legends", "No legendaries or mythical"],
      ["ou", "No Ubers (Smogon)"],
      ["any", "All Pokémon"],
    ],
  ],
  [
    "sleep",
    "Sleep clause",
    [
      ["stadium", "On (Rest counts)"],
      ["smogon", "Smogon's (Rest doesn't count)"],
      ["off", "Off"],
    ],
  ],
];

/**
 * Settings that are simply on or off, in the order they are shown. The third entry is the tooltip,
 * left out where the label says enough.
 */
const SWITCHES: readonly [Setting, label: string, title?: string][] = [
  ["preview", "Team preview", "See both parties and pick before each game"],
  ["speciesClause", "Species clause", "One of each Pokémon"],
  ["itemClause", "Item clause", "One of each held item"],
  ["soulDew", "Soul Dew allowed"],
  ["freeze", "Freeze clause", "Only one of a side frozen at once"],
  ["selfKO", "Self-KO clause", "Selfdestruct or Explosion loses a tie"],
  ["lastMon", "No Perish Song or Destiny Bond from a last Pokémon"],
  ["hideHp", "Opponent's HP as a bar only", "No exact HP for the other player's Pokémon"],
  ["ohko", "No one-hit KO moves", "Fissure, Guillotine, Horn Drill, Sheer Cold"],
  ["evasion", "No evasion moves or items", "Double Team, Minimize, BrightPowder, Lax Incense"],
  [
    "smogonBans",
    "Smogon's other OU bans",
    "Sand Veil, Soundproof, Quick Claw, Assist, Swagger, and Baton Pass and trapping rules",
  ],
  [
    "legal",
    "Only legal Pokémon",
    "Each move one the Pokémon could learn in the third generation, a held item a Pokémon can hold, and EVs and IVs in range",
  ],
];

/**
 * Whether the fields are unfolded. It belongs to the page and isn't saved with the setup.
 */
let open = false;

/**
 * Doesn't redraw. The format choice calls this just before it changes the setup, so that another
 * format doesn't start unfolded.
 */
export function closeChanges(): void {
  open = false;
}

function toggleChanges(): void {
  open = !open;
  // Has to come before showUnfolded, since the fields are in the template only while open is true.
  redraw();
  showUnfolded(element("online-format"));
}

/** Casual keeps its few settings in the setup itself; another format keeps only what differs from its own. */
export function changeRule(key: Setting, value: unknown): void {
  // The function form works from the setup as it is at the time of the change. Setting level 50 in
  // "gen3ou" adds it to that format's earlier changes and leaves the other formats' alone. A
  // format without changes yet is undefined here, which spreads as nothing.
  changeSetup(({ format, custom }) =>
    format === "casual"
      ? { [key]: value }
      : { custom: cleanCustom({ ...custom, [format]: { ...custom[format], [key]: value } }) },
  );
}

/**
 * The fields show the rules in force, the format's own with the player's changes on top, while a
 * change is written through changeRule. The button at the end empties the changes of this format
 * alone, and is off when there are none.
 */
const changeFields = (rules: RoomRules) =>
  html`<div class="option-grid wide">
      ${choicesFor(rules).map(([key, label, options]) =>
        choice<unknown>({ label, options, value: rules[key], onChange: (value) => changeRule(key, value) }),
      )}
    </div>
    <div class="option-grid wide">
      ${SWITCHES.map(([key, label, title]) =>
        checkBox({ label, title, checked: rules[key] === true, onChange: (on) => changeRule(key, on) }),
      )}
    </div>
    ${pressButton({
      label: `Back to ${FORMATS[rules.format].name}`,
      style: "small",
      off: changes(rules).length === 0,
      onPress: () =>
        changeSetup(({ custom, format }) => ({ custom: cleanCustom({ ...custom, [format]: {} }) })),
    })}`;

/**
 * A changed format lists just its changes, so that they stand out; an unchanged one lists its
 * rules. The fields below are drawn only while unfolded, and then show every setting whichever
 * list is above.
 */
export function formatSummary(rules: RoomRules): TemplateResult {
  const { name, custom, changes: changed } = describe(rules);
  return html`<div id="online-format" role="group" aria-label="The format's rules">
    <div class="spread">
      <strong>${name}${custom ? " (custom)" : ""}</strong>
      <button type="button" class="small" aria-expanded=${open} @click=${toggleChanges}>${open ? "Done" : "Customise"}</button>
    </div>
    <p class="online-aside">${custom ? `Changed: ${changed.join(", ")}` : rulesText(rules).join(", ")}.</p>
    ${open ? changeFields(rules) : nothing}
  </div>`;
}
