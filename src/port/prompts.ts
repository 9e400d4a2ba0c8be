/** Which buttons the game shows; Automatic follows the device used last. */
export const STYLES = [
  { id: "auto", label: "Automatic" },
  { id: "gamecube", label: "GameCube" },
  { id: "xbox", label: "Xbox" },
  { id: "playstation", label: "PlayStation 5" },
  { id: "steamdeck", label: "Steam Deck" },
  { id: "nintendo", label: "Nintendo Switch" },
  { id: "keyboard", label: "PC keyboard" },
] as const;
/**
 * Taken from the entries above through `as const`, so a new entry widens this type by itself.
 */
export type PromptStyle = (typeof STYLES)[number]["id"];

/** How a controller's buttons look under Automatic. */
export const PAD_STYLES = [
  { id: "match", label: "Match my controller" },
  { id: "xbox", label: "Xbox" },
  { id: "playstation", label: "PlayStation 5" },
  { id: "steamdeck", label: "Steam Deck" },
  { id: "nintendo", label: "Nintendo Switch" },
  { id: "gamecube", label: "GameCube" },
] as const;
export type PadStyle = (typeof PAD_STYLES)[number]["id"];

/**
 * Ids match exactly: "xbox" stays, while "Xbox", null or a number becomes "auto".
 */
export const normalizeStyle = (value: unknown): PromptStyle =>
  STYLES.find(({ id }) => id === value)?.id ?? "auto";

/**
 * The two lists differ: "auto" and "keyboard" are valid above but not here, so either gives
 * "match".
 */
export const normalizePad = (value: unknown): PadStyle =>
  PAD_STYLES.find(({ id }) => id === value)?.id ?? "match";
