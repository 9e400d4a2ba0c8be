/** Takes what is the player's own out of texts that others may read. */

/**
 * Without the logins of its addresses (`https://user:token@host/…`), for everything that is logged,
 * shown or sent. An ssh address keeps its user name, which is part of the address there.
 */
export function withoutLogin(text: string): string {
  // Nearly every line of a build has no address.
  if (!text.includes("://")) return text;
  // Without a limit on the scheme's length, a long word would cost the square of its length.
  return text.replace(/([a-z\d+.-]{1,30}:\/\/)([^\s/?#"'<>]*)@/gi, (_, scheme: string, login: string) =>
    scheme.toLowerCase() === "ssh://" ? `${scheme}${login.split(":")[0]}@` : scheme,
  );
}

/** A line that is still being printed, up to where an address has begun that may yet turn out to hold a login. */
export const withoutBegunLogin = (text: string): string =>
  text.includes("://") ? text.replace(/(:\/\/)[^\s/?#"'<>]+$/, "$1") : text;

/** A record as it may be shown or sent: a copy with no login in any of its texts. */
export function withoutLogins<T>(record: T): T {
  return JSON.parse(JSON.stringify(record), (_, value) =>
    typeof value === "string" ? withoutLogin(value) : value,
  );
}

/** `user` is the account's name, which the home folder doesn't always have. */
export type Home = { home: string; platform: NodeJS.Platform; user?: string };

const escaped = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");

/** How programs write the home folder, the longest form first. */
function formsOf({ home, platform }: Home): string[] {
  const forms = [home, home.replaceAll("\\", "/"), home.replaceAll("/", "\\")];
  if (platform === "win32") {
    // As in JSON and C texts, and as the build tools' shell writes a drive.
    forms.push(home.replaceAll("\\", "\\\\"));
    forms.push(home.replaceAll("\\", "/").replace(/^([a-z]):/i, "/$1"));
  }
  const whole = [...new Set(forms)].sort((a, b) => b.length - a.length);
  // First, as Windows' own short names, such as ANNEMA~1, begin like the long ones.
  const short = platform === "win32" ? whole.map((form) => form.replace(/[^\\/]+$/, "")) : [];
  return [...short.map((parent) => `${escaped(parent)}[^\\\\/\\s]{1,6}~\\d+`), ...whole.map(escaped)];
}

/** The player's name as a whole part of a path, such as a stick's in /media. */
function namesOf({ home, user }: Home): string {
  const names = [home.split(/[\\/]/).findLast(Boolean), user].flatMap((name) =>
    name ? [escaped(name)] : [],
  );
  return `(?<=[\\\\/])(?:${names.join("|")})(?!\\.?[\\p{L}\\p{N}_-])`;
}

/** The text with the home folder, which holds the player's name, replaced by "~", and so the name itself in paths. */
export function redact(text: string, where: Home): string {
  if (where.home.length < 3) return text;
  // Windows and macOS find a file under any case of its name.
  const flags = where.platform === "linux" ? "gu" : "giu";
  return text.replace(new RegExp([...formsOf(where), namesOf(where)].join("|"), flags), "~");
}

/** The same for every text in a record. */
export function redactRecord(value: unknown, where: Home): unknown {
  if (typeof value === "string") return redact(value, where);
  if (Array.isArray(value)) return value.map((item) => redactRecord(item, where));
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, redactRecord(item, where)]));
}
