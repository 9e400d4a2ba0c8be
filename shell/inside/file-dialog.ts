/*
 * Lets the user pick files or a folder, or name a file to save, and sends the paths back as the
 * answer. The main process does the disk work through `ask`: it lists folders, looks up names and
 * makes folders. The state lives in variables inside showFiles, and lit-html doesn't watch them,
 * so a change shows only after draw(). Clicks and arrow keys fill the name field, and accept()
 * reads only that field, so typed and clicked names take the same path.
 */
import { html, nothing, render } from "lit-html";
import type { FileEntry, FileQuestion, Filter, Listing } from "../dialog.ts";
import type { Ask } from "./asking.ts";

const UNITS = ["bytes", "KB", "MB", "GB", "TB"];

/**
 * Zero counts as 1 for the logarithm, so an empty file reads "0 bytes". 5,000,000 bytes gives
 * power 2 and 4.768, shown as "4.8 MB"; bytes and KB get no decimals, and the cap keeps anything
 * larger in TB.
 */
function sizeText(bytes: number): string {
  const power = Math.min(Math.floor(Math.log(Math.max(bytes, 1)) / Math.log(1024)), UNITS.length - 1);
  return `${(bytes / 1024 ** power).toFixed(power > 1 ? 1 : 0)} ${UNITS[power]}`;
}

const dateText = (time: number): string =>
  new Date(time).toLocaleDateString(undefined, { dateStyle: "medium" });

const takesAll = (filter: Filter | undefined): boolean => !filter || filter.extensions.includes("*");

/**
 * Extensions come without their dot and case is ignored, so "tar.gz" lets "World.TAR.GZ" through.
 */
function passes(name: string, filter: Filter | undefined): boolean {
  const lower = name.toLowerCase();
  return (
    takesAll(filter) || filter!.extensions.some((extension) => lower.endsWith(`.${extension.toLowerCase()}`))
  );
}

/** Several names stand in the field as "a" "b", as on other desktops. */
function namesIn(text: string): string[] {
  // The text "a.txt" "b.txt" gives two names. Without quotes the whole trimmed text is one name,
  // so my world.zip isn't split at its space; blank text gives none.
  const quoted = [...text.matchAll(/"([^"]+)"/g)].map((match) => match[1]!);
  return quoted.length ? quoted : text.trim() ? [text.trim()] : [];
}

export async function showFiles(question: FileQuestion, ask: Ask): Promise<void> {
  const { kind, several, filters } = question;
  let listing: Listing = await ask("list", question.folder);
  let filter = filters[0];
  let selected: string[] = [];
  let replacing = "";
  let problem = "";

  const field = (): HTMLInputElement => document.querySelector("#name")!;
  const shown = (): FileEntry[] =>
    listing.entries.filter((entry) => entry.folder || (kind !== "folder" && passes(entry.name, filter)));

  async function go(folder: string): Promise<void> {
    listing = await ask("list", folder);
    selected = [];
    problem = "";
    // When saving, the typed name stays while the user walks through folders.
    if (kind !== "save") field().value = "";
    draw();
    document.querySelector(".listing")!.scrollTop = 0;
  }

  function select(entry: FileEntry, more: boolean): void {
    // Only an entry of the wanted kind reaches the name field. A folder clicked while choosing
    // files is merely highlighted, so the field keeps its text.
    if (entry.folder === (kind === "folder")) {
      const together = more && several ? selected : [];
      // Where several may be chosen, Ctrl-click on "b" with "a" selected writes "a" "b", and
      // another on "b" leaves plain a.
      selected = together.includes(entry.name)
        ? together.filter((name) => name !== entry.name)
        : [...together, entry.name];
      field().value =
        selected.length > 1 ? selected.map((name) => `"${name}"`).join(" ") : (selected[0] ?? "");
    } else if (entry.folder) selected = [entry.name];
    draw();
  }

  async function accept(): Promise<void> {
    const names = namesIn(field().value);
    // An empty field in a folder dialog means the folder on show; in the other kinds nothing
    // happens.
    if (!names.length && kind === "folder") return void ask("answer", [listing.folder]);
    const found = await Promise.all(names.map((name) => ask("look", listing.folder, name)));
    const [first] = found;
    if (!first) return;
    if (kind === "save") return save(first.path, first.kind);
    const missing = found.find((one) => one.kind === "none");
    if (missing) return say(`${missing.path} doesn't exist.`);
    if (kind === "open" && first.kind === "folder") return go(first.path);
    if (kind === "folder" && first.kind === "file") return say("Choose a folder, not a file.");
    void ask(
      "answer",
      found.map((one) => one.path),
    );
  }

  async function save(path: string, there: "folder" | "file" | "none"): Promise<void> {
    if (there === "folder") return go(path);
    const extension = takesAll(filter) ? undefined : filter?.extensions[0];
    // With a zip filter, "world" becomes "world.zip" while "world.txt" stays. A dot in a folder's
    // name doesn't count, since the pattern allows no slash after it.
    const whole = extension && !/\.[^./\\]+$/.test(path) ? `${path}.${extension}` : path;
    // The added extension makes another path, so what was learnt about the shorter one no longer
    // holds.
    const { kind: taken } = whole === path ? { kind: there } : await ask("look", listing.folder, whole);
    if (taken === "none") return void ask("answer", [whole]);
    replacing = whole;
    draw();
  }

  function say(text: string): void {
    problem = text;
    draw();
  }

  async function makeFolder(): Promise<void> {
    const name = `New folder${listing.entries.some((entry) => entry.name === "New folder") ? ` ${Date.now() % 1000}` : ""}`;
    // The second handler hears only of makeFolder failing, not of go(), which is handed the result
    // as the folder to show.
    await ask("makeFolder", listing.folder, name).then(go, () => say("A folder can't be made here."));
  }

  function keys(event: KeyboardEvent): void {
    const entries = shown();
    // Nothing selected gives -1: Down then lands on 0, and Up's -2 is raised to 0, so both start
    // at the first row. In an empty list there is no next entry.
    const at = entries.findIndex((entry) => entry.name === selected.at(-1));
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      const next = entries[Math.max(0, Math.min(entries.length - 1, at + step))];
      if (next) select(next, event.shiftKey);
      document.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest" });
    } else if (event.key === "Enter") {
      const entry = entries[at];
      if (entry?.folder) void go(`${listing.folder}/${entry.name}`);
      else void accept();
    } else if (event.key === "Backspace" && listing.parent) void go(listing.parent);
    else return;
    event.preventDefault();
  }

  // A double click on a file comes after its clicks have filled the field, which accept() then
  // reads. A folder opens instead, even when a folder is wanted.
  const row = (entry: FileEntry) => html`
    <tr
      role="option"
      aria-selected=${selected.includes(entry.name)}
      @click=${(event: MouseEvent) => select(entry, event.ctrlKey || event.metaKey || event.shiftKey)}
      @dblclick=${() => (entry.folder ? go(`${listing.folder}/${entry.name}`) : accept())}
    >
      <td title=${entry.name}><i class="icon icon-${entry.folder ? "folder" : "file"}"></i>${entry.name}</td>
      <td class="figures">${entry.folder ? "" : sizeText(entry.size)}</td>
      <td class="figures">${dateText(entry.changed)}</td>
    </tr>
  `;

  const buttons = () => html`
    <button type="button" @click=${() => ask("answer", undefined)}>Cancel</button>
    <button type="button" class="primary" @click=${accept}>${question.button}</button>
  `;

  const replaceFooter = () => html`
    <p role="alert"><strong>${replacing.split(/[\\/]/).at(-1)}</strong> is there already. Replace it?</p>
    <button type="button" @click=${() => {
      replacing = "";
      draw();
    }}>Keep it</button>
    <button type="button" class="danger" @click=${() => ask("answer", [replacing])}>Replace</button>
  `;

  // lit-html keeps the elements between draws, and the name field has no bound value, so typed
  // text outlives a redraw. Its footer is hidden, not removed, during the replace question, so the
  // name is still there after "Keep it".
  function draw(): void {
    const entries = shown();
    const empty =
      listing.problem ?? (kind === "folder" ? "No folders in here." : "Nothing to choose in here.");
    render(
      html`
        <main class="files">
          <header>
            <h1>${question.title}</h1>
            <span class="path" title=${listing.folder}>${listing.folder}</span>
            <button
              type="button"
              class="small icon-button"
              aria-label="Up one folder"
              title="Up one folder"
              ?disabled=${!listing.parent}
              @click=${() => listing.parent && go(listing.parent)}
            >
              <i class="icon icon-up"></i>
            </button>
            ${
              question.canMakeFolders
                ? html`<button type="button" class="small icon-button" aria-label="New folder" title="New folder" @click=${makeFolder}>
                    <i class="icon icon-new-folder"></i>
                  </button>`
                : nothing
            }
          </header>
          <nav class="places" aria-label="Places">
            ${question.places.map(
              ({ name, folder }) =>
                html`<button type="button" class="quiet small" @click=${() => go(folder)}>${name}</button>`,
            )}
          </nav>
          <div class="listing" tabindex="0" role="listbox" aria-label="Files" aria-multiselectable=${several} @keydown=${keys}>
            ${entries.length ? html`<table role="presentation"><tbody role="presentation">${entries.map(row)}</tbody></table>` : html`<p>${empty}</p>`}
          </div>
        </main>
        ${problem ? html`<p class="note error" role="alert">${problem}</p>` : nothing}
        <footer ?hidden=${!replacing}>${replacing ? replaceFooter() : nothing}</footer>
        <footer ?hidden=${replacing !== ""}>
          <label>
            ${kind === "folder" ? "Folder" : "File"}
            <input
              id="name"
              type="text"
              autocomplete="off"
              spellcheck="false"
              placeholder=${kind === "save" ? "Name" : "Name or path"}
              @keydown=${(event: KeyboardEvent) => event.key === "Enter" && accept()}
            >
          </label>
          ${
            filters.length > 1
              ? html`<select
                  aria-label="Kind of file"
                  @change=${(event: Event) => {
                    filter = filters[(event.target as HTMLSelectElement).selectedIndex];
                    draw();
                  }}
                >
                  ${filters.map(({ name }) => html`<option>${name}</option>`)}
                </select>`
              : nothing
          }
          ${buttons()}
        </footer>
      `,
      document.body,
    );
  }

  // The name field exists only after this first draw.
  draw();
  field().value = question.name;
  field().focus();
  // Selects the name without its last extension, so typing replaces only that part: 5 characters
  // of "world.zip".
  field().setSelectionRange(0, question.name.replace(/\.[^.]*$/, "").length);
}
