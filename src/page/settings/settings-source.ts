/*
 * Shows whether the game is built from a source of the player's or from the launcher's release,
 * and lets the player set that source or give it up. Drawing a record fills placeholders, note and
 * buttons each time, but the fields only when the game changes. The buttons send the fields'
 * values, or null, over the bridge and draw the record that comes back.
 */
import type { StateRecord } from "../../main/state-record.ts";
import { teko } from "../bridge.ts";
import { element, onClick, setDisabled, setText, setVisible } from "../dom.ts";
import { refresh } from "../draw.ts";
import { setMessage, showError } from "../message-bar.ts";
import { chosenGame } from "../record.ts";

const FIELDS = {
  port: { repository: "source-port-repository", ref: "source-port-ref" },
  decomp: { repository: "source-decomp-repository", ref: "source-decomp-ref" },
} as const;
const field = (id: string) => element<HTMLInputElement>(id);
const ALL = [...Object.values(FIELDS.port), ...Object.values(FIELDS.decomp)];

const panel = () => element<HTMLDetailsElement>("game-source");

/** The game whose source the fields show: they are filled once, never over what the player types. */
let filledFor: string | null = null;

export function renderGameSource(record: StateRecord): void {
  const { id, release } = chosenGame(record);
  field(FIELDS.port.repository).placeholder = release?.repository ?? "";
  // An empty branch must fall back too, so this is || where the repositories use ??.
  field(FIELDS.port.ref).placeholder = release?.branch || "master";
  field(FIELDS.decomp.repository).placeholder = release?.decompRepository ?? "";
  field(FIELDS.decomp.ref).placeholder = "master";

  const saved = record.gameSource;
  // The first draw counts as a change of game because filledFor starts as null. Later draws for
  // the same game skip the fields, and also leave the panel open or closed as the player has it.
  if (filledFor !== id) {
    for (const part of ["port", "decomp"] as const) {
      field(FIELDS[part].repository).value = saved?.override[part]?.repository ?? "";
      field(FIELDS[part].ref).value = saved?.override[part]?.ref ?? "";
    }
    panel().open = saved !== null;
    filledFor = id;
  }

  setText(
    element("source-note"),
    saved
      ? `Building from ${saved.version}. Update game to build it, or to follow a branch's newest commit.`
      : record.game.availableVersion
        ? `Using this launcher's release (game ${record.game.availableVersion}).`
        : "This launcher has no release of the game yet.",
  );
  const busy = record.active !== null;
  for (const name of [...ALL, "source-use", "source-release"]) setDisabled(field(name), busy);
  setVisible(element("source-release"), saved !== null);
}

/**
 * A null value gives the source up. The fields are emptied here, since refresh won't refill them
 * for the same game, and only after the call succeeded: a failure leaves them standing and hands
 * showError a repeat with the same value.
 */
async function setGameSource(value: unknown): Promise<void> {
  setMessage("");
  try {
    const record = await teko.setGameSource(value);
    if (!value) for (const id of ALL) field(id).value = "";
    refresh(record);
    // The button that gives a source up goes with it.
    if (!value) element("source-use").focus();
  } catch (error) {
    showError(error, () => void setGameSource(value));
  }
}

/**
 * Read at the click; a field left blank goes out as an empty string.
 */
const gameSourceValue = () => {
  const part = ({ repository, ref }: (typeof FIELDS)["port" | "decomp"]) => ({
    repository: field(repository).value,
    ref: field(ref).value,
  });
  return { port: part(FIELDS.port), decomp: part(FIELDS.decomp) };
};

/** Opens the panel and brings it into view. */
export function revealGameSource(): void {
  panel().open = true;
  panel().scrollIntoView({ block: "center" });
}

export function wireGameSource(): void {
  onClick("source-use", () => void setGameSource(gameSourceValue()));
  onClick("source-release", () => void setGameSource(null));
}
