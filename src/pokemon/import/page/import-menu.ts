/*
 * Builds the Import button and its popover menu, which lists the kinds of save to copy from and,
 * for Colosseum, a gift Jirachi. The menu's state lives in the closure of importMenu, and draw
 * renders all of it again after a change. Opening the menu asks the main process which sources
 * have a problem; choosing a source opens its save and hands the view to the import window.
 */
import { html, nothing, render } from "lit-html";
import { teko } from "../../../page/bridge.ts";
import { readDex } from "../../../page/dex.ts";
import { onGameChange } from "../../../page/draw.ts";
import { setMessage, showError } from "../../../page/message-bar.ts";
import { chosenGame, current } from "../../../page/record.ts";
import { loadTeamData } from "../../../teams/page/team-data.ts";
import { refresh } from "../../page/page-state.ts";
import type { ImportKind, ImportWindowView } from "../import-view.ts";
import { showImport } from "./import-window.ts";

/**
 * The kind is also the key into problems and the end of the icon's class name.
 */
const KINDS: { kind: ImportKind; title: string; line: string }[] = [
  {
    kind: "gba",
    title: "From a GBA save",
    line: "Ruby, Sapphire, Emerald, FireRed, LeafGreen · .sav or .srm",
  },
  { kind: "ds", title: "From a DS save", line: "Diamond, Pearl, Platinum · .sav, .srm or .dsv" },
  {
    kind: "bw",
    title: "From a Black or White save",
    line: "Black, White, Black 2, White 2 · .sav, .srm or .dsv",
  },
  {
    kind: "3ds",
    title: "From a 3DS save",
    line: "X, Y, ORAS, Sun, Moon, USUM · the decrypted main file from JKSM or Checkpoint",
  },
];

/** The Import button with its menu, for the head of the Pokémon page. It draws itself. */
export function importMenu(): HTMLElement {
  const root = Object.assign(document.createElement("span"), { className: "import-menu-holder" });
  let problems: Partial<ImportWindowView["problems"]> = {};
  let isOpen = false;

  const items = () => [...root.querySelectorAll<HTMLElement>("[role=menuitem]:enabled")];

  // The answer either wraps the view or is the view itself; both come out as a view, and its
  // problems are drawn at once.
  async function ask(action: "view" | "open", kind?: ImportKind): Promise<ImportWindowView> {
    const answer = await teko.saveImport(action, kind);
    const view = "view" in answer ? answer.view : answer;
    problems = view.problems;
    draw();
    return view;
  }

  async function openSave(kind: ImportKind): Promise<void> {
    // Team data loads alongside the file. The dex is awaited before the window shows, and skipped
    // if no file came back.
    const [view] = await Promise.all([ask("open", kind), loadTeamData()]);
    if (view.file) await readDex(view.game);
    showImport(view);
  }

  async function receiveJirachi(): Promise<void> {
    const { message } = await teko.receiveJirachiColosseum();
    if (message) setMessage(message);
    await refresh();
  }

  // Common to every item: closes the menu, clears the last message, and sends a failure to the
  // message bar.
  function choose(work: () => Promise<void>): void {
    root.querySelector<HTMLElement>("#import-menu")?.hidePopover();
    setMessage("");
    work().catch(showError);
  }

  function opening({ newState }: ToggleEvent): void {
    isOpen = newState === "open";
    draw();
    // Asked again at each opening. A failure is ignored, and the menu keeps the problems it last
    // knew.
    if (isOpen) ask("view").catch(() => {});
  }

  function step(event: KeyboardEvent): void {
    const all = items();
    const at = all.findIndex((one) => one.matches(":focus"));
    // Down wraps by the remainder: from the last of four, (3 + 1) % 4 is 0. Up from the first
    // gives -1, which at() reads as the last item, as it does for End.
    const to = { ArrowDown: (at + 1) % all.length, ArrowUp: at - 1, Home: 0, End: -1 }[event.key];
    // Compared with undefined because 0 is a valid target.
    if (to === undefined) return;
    event.preventDefault();
    all.at(to)?.focus();
  }

  type Item = { icon: string; title: string; line: string; problem?: string | null };
  // A problem turns the item off and takes the place of its usual line.
  const item = ({ icon, title, line, problem }: Item, work: () => Promise<void>) =>
    html`<button type="button" role="menuitem" class="quiet" ?disabled=${Boolean(problem)} ?autofocus=${icon === "gba"} @click=${() => choose(work)}>
      <i class="icon large icon-from-${icon}"></i><span class="words">${title} <small>${problem ?? line}</small></span>
    </button>`;

  function draw(): void {
    const jirachi = {
      icon: "wish",
      title: "WISHMAKER Jirachi",
      line: "The Bonus Disc's gift, made as the disc makes it · one per save",
    };
    render(
      html`<button type="button" id="import-button" popovertarget="import-menu" aria-haspopup="menu" aria-expanded=${isOpen}
          title="Copy Pokémon from a GBA, DS or 3DS game's save into this one"><i class="icon small icon-download"></i>Import</button>
        <div id="import-menu" popover role="menu" aria-label="Import from" @beforetoggle=${opening} @keydown=${step}>
          ${KINDS.map(({ kind, ...words }) => item({ ...words, icon: kind, problem: problems[kind] }, () => openSave(kind)))}
          ${chosenGame(current()).id === "colosseum" ? item(jirachi, receiveJirachi) : nothing}
          <p role="none">A copy comes over: the Pokémon stays in that game's save too, and the file isn't changed.</p>
        </div>`,
      root,
    );
  }

  onGameChange(() => {
    // The known problems were the previous game's, so they go until the menu is opened again.
    problems = {};
    root.querySelector<HTMLElement>(":popover-open")?.hidePopover();
  });
  draw();
  return root;
}
