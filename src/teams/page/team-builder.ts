/** The dialog in which one party is built. Closing it, in whatever way, keeps the party. */
import { html, nothing, render, type TemplateResult } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { live } from "lit-html/directives/live.js";
import { closeList } from "../../page/parts/list-field.ts";
import { closeButton, drawingOnce, madeDialog } from "../../page/parts/made-dialog.ts";
import { pageWaiting } from "../../page/parts/page-states.ts";
import { GENERATIONS, generationOf, type TeamSet } from "../../rules/team-sets.ts";
import { PARTY_SIZE } from "../../saves/layouts.ts";
import { NAME_LENGTH, type Party } from "../../settings/online-setup.ts";
import { generationProblem, nameBook, partyOffer } from "../party-offer.ts";
import { type Builder, focusSlot, pickerFor, SEARCH_LABEL } from "./builder.ts";
import { focusOn, withField } from "./set/editing.ts";
import { setEditor } from "./set-editor.ts";
import { measureAgain, speciesPicker } from "./species-picker.ts";
import { teamColumn } from "./team-column.ts";
import { discPokemon, loadFailure, loadTeamData, teamData } from "./team-data.ts";
import { openText } from "./text-dialog.ts";

/** A new party has no id yet. */
export type BuiltParty = Omit<Party, "id"> & { id: string | null };

type Options = {
  /** A new party's name, generation and first sets. */
  name?: string;
  generation?: number;
  from?: readonly TeamSet[] | null;
  /** The room's. */
  level?: number;
  battleRules?: number;
  /** Called once, on closing, unless the party is empty. */
  done?(party: BuiltParty): void;
  remove?(): void;
};

type Session = Builder & {
  id: string | null;
  name: string;
  generation: number;
  options: Options;
  loading: boolean;
  /** Why the generation stayed as it was; gone with the next change. */
  refusal: string | null;
};

const GENERATION_HELP =
  "Gen 3: Colosseum's Pokémon and moves, under any battle rules. Gen 4: adds Diamond, Pearl and Platinum's, under Diamond and Pearl or X and Y battle rules. Gen 6: adds Generation 5 and 6's Pokémon, every move of theirs, hidden abilities and new items, under X and Y battle rules. Gen 7: adds Generation 7's Pokémon, moves and items, under Sun and Moon battle rules.";

let session: Session | null = null;

const dialog = (): HTMLDialogElement => madeDialog("team-builder", keep);

function keep(): void {
  const ended = session;
  session = null;
  closeList();
  if (!ended?.sets.length) return;
  const { id, name, generation, sets, options } = ended;
  options.done?.({ id, name, generation, sets, members: sets.map(({ species }) => species) });
}

function deleteParty({ options }: Session): void {
  session = null;
  dialog().close();
  options.remove?.();
}

function takeOffer(party: Session): void {
  const data = teamData();
  const rules = { generation: party.generation, battleRules: party.options.battleRules ?? 3 };
  party.offer = data && partyOffer(data, discPokemon(), rules);
}

function setGeneration(party: Session, to: number): void {
  party.refusal = to < party.generation ? generationProblem(party.sets, to) : null;
  if (!party.refusal) {
    party.generation = to;
    if (party.picker) party.picker.active = 0;
    takeOffer(party);
    closeList();
  }
  draw();
}

function generationField(party: Session): TemplateResult {
  const { generation: own, loading } = party;
  const lacking = (generation: number) =>
    !loading && generation > Math.max(own, 4) && !teamData()?.generations[generation];
  return html`<select
    aria-label="Generation"
    title=${GENERATION_HELP}
    @change=${withField(({ value }) => setGeneration(party, Number(value)))}
  >
    ${GENERATIONS.map(
      (generation) =>
        html`<option value=${generation} ?disabled=${lacking(generation)} .selected=${live(generation === own)}>Gen ${generation}</option>`,
    )}
  </select>`;
}

function noteOf({ generation, loading }: Session): string {
  const data = teamData();
  if (loading) return "";
  if (loadFailure() || !data) return loadFailure();
  if (!data.gameTakesSets)
    return "Your game is from before sets: it battles with these Pokémon's level-up moves until you update it from the Play page.";
  if (generation < 4 || data.generations[generation]?.dex.length) return "";
  const range = generation > 4 ? `4 to ${generation}` : "4";
  return `The Generation ${range} Pokémon couldn't be read from your disc: the Activity log says why.`;
}

function mainArea(party: Session) {
  const { offer, picker, sets, current } = party;
  const set = sets[current];
  if (party.loading) return pageWaiting("Reading the Pokédex from your disc…");
  if (!offer) return nothing;
  if (picker) return speciesPicker(party, picker, offer.pickable);
  return set ? keyed(set, setEditor(party, offer, set)) : nothing;
}

function head(party: Session): TemplateResult {
  const { offer, sets } = party;
  const data = teamData();
  const text = (mode: "import" | "export") => () =>
    data && offer && openText(mode, party, nameBook(data, offer));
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
        })}
      />
    </div>
    <div class="actions">
      ${generationField(party)}
      <button type="button" ?disabled=${!offer} @click=${text("import")}>Import</button>
      <button type="button" ?disabled=${!offer || !sets.length} @click=${text("export")}>Export</button>
      ${closeButton()}
    </div>
  </header>`;
}

function foot(party: Session): TemplateResult {
  const { sets, refusal, id } = party;
  const missing = PARTY_SIZE - sets.length;
  const note = noteOf(party);
  return html`<p class="note warning" role="alert" ?hidden=${!note}>${note}</p>
    <footer>
      <button type="button" class="danger" ?hidden=${id === null} @click=${() => deleteParty(party)}>Delete party</button>
      <p role="status" class=${refusal ? "refused" : missing ? "" : "ready"}>
        ${refusal ?? (missing ? `${missing} more to battle with this party` : "Ready to battle")}
      </p>
      <button type="button" class="primary" data-close-modal>${sets.length ? "Done" : "Close"}</button>
    </footer>`;
}

const draw = drawingOnce(() => {
  if (!session) return;
  render(
    html`${head(session)}
      <div class="builder-body">${teamColumn(session)}${mainArea(session)}</div>
      ${foot(session)}`,
    session.root,
  );
});

/** Opens it on a party, or on a new one for null. Resolves once the disc's data is read and drawn. */
export async function openTeamBuilder(opened: Party | null, options: Options = {}): Promise<void> {
  const root = dialog();
  if (!root.open) keep();
  closeList();
  const sets = structuredClone([...(options.from ?? opened?.sets ?? [])]);
  const party: Session = {
    id: opened?.id ?? null,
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
    root,
    redraw() {
      party.refusal = null;
      draw();
    },
  };
  session = party;
  draw();
  if (!root.open) root.showModal();
  focusSlot(party, 0);

  await loadTeamData();
  if (session !== party) return;
  party.loading = false;
  takeOffer(party);
  draw();
  if (party.picker) focusOn(root, SEARCH_LABEL);
  else focusSlot(party, party.current);
}

window.addEventListener("resize", () => session && measureAgain(session));
