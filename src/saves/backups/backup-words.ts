/** How backups read, on the Saves tab and before one is restored. */

const REASONS: Readonly<Record<string, string>> = {
  manual: "Manual backup",
  "before-play": "Before playing",
  "after-play": "After playing",
  "before-restore": "Before restoring",
  "before-dolphin-import": "Before importing",
  "before-cleanup": "Before cleanup",
  "before-port-update": "Before update",
  "before-tools-change": "Before changing build tools",
  "before-moving-xd-save": "Before moving the XD save",
  "before-edit": "Before editing a Pokémon",
};

/**
 * `Object.hasOwn` keeps a reason such as "constructor" from finding what objects inherit. A reason
 * that the table lacks reads "Backup".
 */
export const backupReason = (reason: string): string =>
  Object.hasOwn(REASONS, reason) ? (REASONS[reason] ?? "Backup") : "Backup";

const DAY = { year: "numeric", month: "numeric", day: "numeric" } as const;

// One formatter for all: making one takes longer than using it.
let timeFormat: Intl.DateTimeFormat | undefined;
let dayFormat: Intl.DateTimeFormat | undefined;

/**
 * Takes text or milliseconds. Text that `Date` can't parse makes `format` throw a RangeError, so
 * callers pass real times.
 */
export function localTime(time: string | number): string {
  timeFormat ??= new Intl.DateTimeFormat(undefined, { ...DAY, hour: "numeric", minute: "numeric" });
  return timeFormat.format(new Date(time));
}

/**
 * Has a formatter of its own, since it shows the weekday and no hour. `undefined` as the locale
 * means the system's.
 */
export function localDay(time: string): string {
  dayFormat ??= new Intl.DateTimeFormat(undefined, { ...DAY, weekday: "short" });
  return dayFormat.format(new Date(time));
}
