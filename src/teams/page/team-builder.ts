/**
 * The dialog in which one party is built. Every change is handed over at once, so that none is lost however the
 * launcher ends.
 */
import { html, nothing, render, type TemplateResult } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { live } from "lit-html/directives/live.js";
import { showOver } from "../../page/dialogs.ts";
import { askBeforeLosing } from "../../page/parts/ask-before-losing.ts";
import { choice, withField } from "../../page/parts/choice.ts";
import { closeList } from "../../page/parts/list-field.ts";
import { closeButton, drawingOnce, madeDialog } from "../../page/parts/made-dialog.ts";
import { pageFailed, pageWaiting } from "../../page/parts/page-states.ts";
import { GENERATIONS, generationOf, type TeamSet } from "../../rules/team-sets.ts";
import { PARTY_SIZE } from "../../saves/layouts.ts";
import { NAME_LENGTH, type Party } from "../../settings/online-setup.ts";
import { type BuilderData, laterOffers } from "../battle-data/offers.ts";
import { generationProblem, nameBook, partyOffer, writingBook } from "../party-offer.ts";
import { formatShowdown, type NameBook, parseShowdown } from "../team-text.ts";
import { type Builder, focusSlot, pickerFor, SEARCH_LABEL, showSet } from "./builder.ts";
import { focusOn } from "./set/editing.ts";
import { setEditor } from "./set-editor.ts";
import { measureAgain, speciesPicker } from "./species-picker.ts";
import { teamColumn } from "./team-column.ts";
import { discPokemon, loadFailure, loadTeamData, teamData } from "./team-data.ts";
import { openExport, openImport, type ReadTeam } from "./text-dialog.ts";

/**
 * What the opener decides. For a party that already exists, its own name and generation win over
 * those given here, while `from` wins over its sets.
 */
type Options = {
  /** A new party's name, generation and first sets. */
  name?: string;
  generation?: number;
  from?: readonly TeamSet[] | null;
  /** The room's. */
  level?: number;
  /**
   * Taken as 3 when left out.
   */
  battleRules?: number;
  /** Takes the party as it is after a change, and a new one on closing. It is never empty. */
  keep(party: Party): void;
  /**
   * Called when the player deletes the party, and when a new one that was already handed over is
   * emptied again.
   */
  remove(id: string): void;
};

/**
 * Everything about one opening of the dialog. The object is changed in place and its identity
 * counts: `readData` compares it with `session` to learn whether it is still the one open.
 */
type Session = Builder & {
  id: string;
  name: string;
  generation: number;
  options: Options;
  /** The party as it was opened; null for a new one. */
  opened: Party | null;
  /** Whether the player has it among their parties. */
  kept: boolean;
  /** The party as it was handed over last. */
  handedOver: string;
  loading: boolean;
  /** Why the generation stayed as it was; gone with the next change. */
  refusal: string | null;
};

const GENERATION_HELP =
  "Gen 3: Colosseum's Pokémon and moves, under any battle rules. Gen 4: adds Diamond, Pearl and Platinum's, under Diamond and Pearl or X and Y battle rules. Gen 6: adds Generation 5 and 6's Pokémon, every move of theirs, hidden abilities and new items, under X and Y battle rules. Gen 7: adds Generation 7's Pokémon, moves and items, under Sun and Moon battle rules.";

const NO_LATER =
  "Later generations' parties are made from Pokémon Colosseum's disc. Choose Colosseum on the Play page and set up its disc first.";

/** XD's disc alone has none. */
function lacksLater(): boolean {
  // Data that hasn't been read yet doesn't count as lacking, so the message about the disc isn't
  // shown too early.
  const data = teamData();
  return data !== null && !laterOffers(data).length;
}

/**
 * The party now open, or null. `draw` and `end` do nothing for null, so clearing it is how a party
 * is let go.
 */
let session: Session | null = null;

const dialog = (): HTMLDialogElement => madeDialog("team-builder", end, "large");

/**
 * A text to compare by, made of all that the player can change. The id is fixed and the members
 * follow from the sets, so neither is needed.
 */
const contentOf = ({ name, generation, sets }: Session): string => JSON.stringify([name, generation, sets]);

/** One that is emptied stays as it was opened. */
function handOver(party: Session): void {
  // `kept` is read here before it is updated below, and the last branch needs that old value. A
  // new party given one Pokémon is kept; when that one is taken out, `party.kept` turns false, but
  // the old true leads to `remove`.
  const { id, name, generation, sets, options, opened, kept } = party;
  const content = contentOf(party);
  // Redraws and closing come through here too, so unchanged content must not be handed over again.
  if (content === party.handedOver) return;
  party.handedOver = content;
  party.kept = sets.length > 0 || opened !== null;
  const members = sets.map(({ species }) => species);
  // The sets are copied, since the session goes on changing its own and the receiver's must not
  // change with them.
  if (sets.length) options.keep({ id, name, generation, sets: structuredClone(sets), members });
  else if (opened) options.keep(opened);
  else if (kept) options.remove(id);
}

function end(): void {
  // The session is cleared before anything else, so nothing called from here on can draw or end it
  // a second time.
  const ended = session;
  session = null;
  closeList();
  if (!ended) return;
  // A copy is kept also when nothing of it was changed.
  if (!ended.kept && ended.sets.length) ended.handedOver = "";
  // For an unkept party with sets, `handedOver` has just been emptied. The content is JSON and
  // never an empty text, so the comparison in `handOver` can't stop it.
  handOver(ended);
}

function askToDelete({ id, name, sets, options }: Session): void {
  askBeforeLosing({
    id: "team-delete",
    question: `Delete ${name || "this party"}?`,
    sentence: `${sets.length === 1 ? "Its Pokémon's set is" : `The sets of its ${sets.length} Pokémon are`} gone then.`,
    // Clearing the session comes before closing: otherwise `end` would find the party and could
    // hand it over again although it is being deleted.
    onYes() {
      session = null;
      dialog().close();
      options.remove(id);
    },
  });
}

const rulesOf = ({ options }: Session, generation: number) => ({
  generation,
  battleRules: options.battleRules ?? 3,
});

/**
 * Must follow every change of generation and every load, as the offer is made for one generation.
 * A null offer makes `mainArea` show the failure and turns off Import and Export.
 */
function takeOffer(party: Session): void {
  const data = teamData();
  const { generation } = party;
  // Generation 3 needs only the data itself; higher ones also need the later offers.
  const missing = !data || (generation > 3 && lacksLater());
  party.offer = missing ? null : partyOffer(data, discPokemon(), rulesOf(party, generation));
}

function setGeneration(party: Session, to: number): void {
  // Only a step down can be refused, when `generationProblem` has an objection to the present
  // sets. The generation then stays as it was.
  party.refusal = to < party.generation ? generationProblem(party.sets, to) : null;
  if (!party.refusal) {
    party.generation = to;
    // The new offer may list other Pokémon, so the old place could point to a different one or
    // past the end.
    if (party.picker) party.picker.active = 0;
    takeOffer(party);
    handOver(party);
    closeList();
  }
  // Calls `draw` and not `redraw`, which would clear the refusal before it could be seen.
  draw();
}

/**
 * Names are looked up against the offer of the generation being tried, which needn't be the
 * party's own.
 */
const bookFor = (data: BuilderData, party: Session, generation: number): NameBook =>
  nameBook(data, partyOffer(data, discPokemon(), rulesOf(party, generation)));

/** Read as the lowest generation, from the party's own on, that loses the least of it. */
function readText(data: BuilderData, party: Session, text: string): ReadTeam {
  const { generation: own } = party;
  // The text is parsed once for each candidate. The party's own generation is tried whatever the
  // data holds, the higher ones only if there is data for them.
  const readings = [own, ...GENERATIONS.filter((one) => one > own && data.generations[one])].map(
    (generation) => ({ generation, ...parseShowdown(text, bookFor(data, party, generation), generation) }),
  );
  // Sorting is stable, so of equal readings the earlier one wins: with 2, 0 and 0 problems the
  // second is taken.
  const [best] = readings.sort((a, b) => a.problems.length - b.problems.length);
  const { generation, sets, problems } = best!;
  // Reading changes nothing in the party; this does, once it is called. The offer is taken after
  // the generation is set and before the first set is shown, since the editor works from it.
  function bringIn(): void {
    Object.assign(party, { generation, sets });
    takeOffer(party);
    showSet(party, 0);
  }
  return { sets, problems, bringIn };
}

function generationField(party: Session): TemplateResult {
  const { generation: own, loading } = party;
  // The party's own generation can always be chosen, and nothing is barred while loading. With
  // later data present the limit is at least 4: a Gen 3 party can choose Gen 4 even if its data is
  // missing, but Gen 6 only if there is data for it.
  const lacking = (generation: number) =>
    !loading && generation > Math.max(own, lacksLater() ? 3 : 4) && !teamData()?.generations[generation];
  return choice({
    label: "Generation",
    title: lacksLater() ? NO_LATER : GENERATION_HELP,
    options: GENERATIONS.map((generation) => [generation, `Gen ${generation}`, lacking(generation)]),
    value: own,
    onChange: (generation) => setGeneration(party, generation),
  });
}

/**
 * At most one note is shown, and the order decides which: a load failure, then a game without
 * sets, then an empty Pokédex. Without an offer there is none, as the main area already tells the
 * reason.
 */
function noteOf({ generation, offer }: Session): string {
  const data = teamData();
  if (!offer || !data) return "";
  if (loadFailure()) return loadFailure();
  if (!data.gameTakesSets)
    return "Your game is from before sets: it battles with these Pokémon's level-up moves until you update it from the Play page.";
  if (generation < 4 || data.generations[generation]?.dex.length) return "";
  // Gives "4 to 6" for Generation 6 and plain "4" for Generation 4.
  const range = generation > 4 ? `4 to ${generation}` : "4";
  return `The Generation ${range} Pokémon couldn't be read from your disc: the Activity log says why.`;
}

/**
 * The order of the tests matters: while loading the offer may be null without any failure, and an
 * open picker goes before the current set.
 */
function mainArea(party: Session) {
  const { offer, picker, sets, current } = party;
  const set = sets[current];
  if (party.loading) return pageWaiting("Reading the Pokédex from your disc…");
  if (!offer) return pageFailed(loadFailure() || NO_LATER, () => readData(party));
  if (picker) return speciesPicker(party, picker, offer.pickable);
  // `keyed` builds the editor anew when the set is another object, so no field carries its state
  // over from the set before.
  return set ? keyed(set, setEditor(party, offer, set)) : nothing;
}

function head(party: Session): TemplateResult {
  const { offer, sets, level } = party;
  const data = teamData();
  const bringText = () => data && openImport(party, (text) => readText(data, party, text));
  // Does nothing without an offer, as the text needs its names. `data` is what was there at the
  // last draw.
  const takeText = () => data && offer && openExport(formatShowdown(sets, writingBook(data, offer), level));
  // Typing a name hands the party over without a redraw, since nothing else in the dialog's
  // drawing has to follow each letter.
  return html`<header>
    <div>
      <h2 id="team-builder-title" class="kicker">TEAM BUILDER</h2>
      <input
        type="text"
        class="party-name"
        aria-label="Party name"
        placeholder="Party name"
        autocomplete="off"
        maxlength=${NAME_LENGTH}
        .value=${live(party.name)}
        @input=${withField(({ value }) => {
          party.name = value;
          handOver(party);
        })}
      />
    </div>
    <div class="actions">
      ${generationField(party)}
      <button type="button" ?disabled=${!offer} @click=${bringText}>Import</button>
      <button type="button" ?disabled=${!offer || !sets.length} @click=${takeText}>Export</button>
      ${closeButton()}
    </div>
  </header>`;
}

/**
 * A refusal takes the place of the count of missing Pokémon until the next change. Delete is
 * hidden while the party isn't among the player's.
 */
function foot(party: Session): TemplateResult {
  const { sets, refusal, kept } = party;
  const missing = PARTY_SIZE - sets.length;
  const note = noteOf(party);
  return html`<p class="note warning" role="alert" ?hidden=${!note}>${note}</p>
    <footer>
      <button type="button" class="danger" ?hidden=${!kept} @click=${() => askToDelete(party)}>Delete party</button>
      <p role="status" class=${refusal ? "refused" : missing ? "" : "ready"}>
        ${refusal ?? (missing ? `${missing} more to battle with this party` : "Ready to battle")}
      </p>
      <button type="button" class="primary" data-close-modal>${sets.length ? "Done" : "Close"}</button>
    </footer>`;
}

/**
 * Draws the whole dialog from the current session; after closing there is none, and a late call
 * does nothing.
 */
const draw = drawingOnce(() => {
  if (!session) return;
  render(
    html`${head(session)}
      <div class="builder-body">${teamColumn(session)}${mainArea(session)}</div>
      ${foot(session)}`,
    session.root,
  );
});

/**
 * Also the way to try again after a failure. It draws first, so that the waiting message stands
 * while the data loads.
 */
async function readData(party: Session): Promise<void> {
  party.loading = true;
  draw();
  await loadTeamData();
  // The dialog may have been closed or opened on another party during the wait. This one must then
  // neither draw nor take the focus.
  if (session !== party) return;
  party.loading = false;
  takeOffer(party);
  draw();
  // The party's name may be half typed.
  if (party.root.querySelector("header")?.contains(document.activeElement)) return;
  // With a picker open the search field gets the focus, otherwise the current slot.
  if (party.picker) focusOn(party.root, SEARCH_LABEL);
  else focusSlot(party, party.current);
}

/** Opens it on a party, or on a new one for null. Resolves once the disc's data is read and drawn. */
export async function openTeamBuilder(opened: Party | null, options: Options): Promise<void> {
  const root = dialog();
  // A session left from a dialog that is no longer open is handed over before the new one takes
  // its place.
  if (!root.open) end();
  closeList();
  // A deep copy, so that editing can't reach `opened`, which `handOver` gives back unchanged if
  // the party is emptied.
  const sets = structuredClone([...(options.from ?? opened?.sets ?? [])]);
  const party: Session = {
    id: opened?.id ?? `party-${Date.now().toString(36)}`,
    name: opened?.name ?? options.name ?? "",
    generation: generationOf(opened?.generation ?? options.generation),
    sets,
    current: 0,
    picker: sets.length ? null : pickerFor(false),
    level: options.level ?? 50,
    offer: null,
    loading: true,
    refusal: null,
    options,
    opened,
    kept: opened !== null,
    handedOver: "",
    root,
    // The one path for changes made in the dialog's parts: it drops the refusal, hands the party
    // over if its content differs, and draws.
    redraw() {
      party.refusal = null;
      handOver(party);
      draw();
    },
  };
  // Starts out equal to the content, so that merely opening a party hands nothing over. It needs
  // the finished object, and `session` must be set before `draw` can show it.
  party.handedOver = contentOf(party);
  session = party;
  draw();
  showOver(root);
  focusSlot(party, 0);

  await readData(party);
}

// A new window size changes how many rows are in sight. The listener stays for good and does
// nothing while no party is open.
window.addEventListener("resize", () => session && measureAgain(session));
