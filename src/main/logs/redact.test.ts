import { expect, test } from "vitest";
import { soon } from "../../../world/test-time.ts";
import { redact, redactRecord, withoutLogin, withoutLogins } from "./redact.ts";

test.each([
  ["https://ann:ghp_secret@host.invalid/a/port.git", "https://host.invalid/a/port.git"],
  [
    "fatal: unable to access 'https://token@host.invalid/x/': 403",
    "fatal: unable to access 'https://host.invalid/x/': 403",
  ],
  [
    "git fetch https://ann:p@ss@one.invalid/a https://b:c@two.invalid/d",
    "git fetch https://one.invalid/a https://two.invalid/d",
  ],
  ["ssh://git:secret@host.invalid/a", "ssh://git@host.invalid/a"],
  ["git@host.invalid:a/port.git", "git@host.invalid:a/port.git"],
  ["https://host.invalid/@scope/name", "https://host.invalid/@scope/name"],
])("%s is shown as %s", (text, shown) => {
  expect(withoutLogin(text)).toBe(shown);
});

const windows = { home: "C:\\Users\\Ann", platform: "win32" } as const;
const linux = { home: "/home/ann", platform: "linux" } as const;

test.each([
  [windows, String.raw`open c:\users\ann\x`, String.raw`open ~\x`],
  [windows, "open c:/users/ann/x", "open ~/x"],
  [windows, String.raw`{"path":"C:\\Users\\Ann\\x"}`, String.raw`{"path":"~\\x"}`],
  [windows, "make: /c/Users/Ann/x", "make: ~/x"],
  [windows, String.raw`C:\Users\ANNEMA~1\AppData and D:\Ann's`, String.raw`~\AppData and D:\~'s`],
  [{ ...windows, home: "C:\\Users\\j.doe" }, "C:/Users/JDOE~1/x C:/Users/j.doe/x", "~/x ~/x"],
  [{ ...windows, user: "John Doe" }, "cd /home/John Doe/x", "cd /home/~/x"],
  [linux, "/home/ann/x and /HOME/ANN/x", "~/x and /HOME/ANN/x"],
  [linux, "/run/media/ann/Disc/anna, /media/ann.", "/run/media/~/Disc/anna, /media/~."],
  [linux, "ann/x.c, /games/ann.iso, /anna/x, /joann/x", "ann/x.c, /games/ann.iso, /anna/x, /joann/x"],
  [{ home: "/", platform: "linux" } as const, "/a/b", "/a/b"],
])("%o takes the home folder out of %s", (where, text, shown) => {
  expect(redact(text, where)).toBe(shown);
});

test("every text of a record loses the home folder", () => {
  const record = { a: "/home/ann/x", b: [{ c: "/home/ann" }], n: 1, none: null };
  expect(redactRecord(record, linux)).toEqual({ a: "~/x", b: [{ c: "~" }], n: 1, none: null });
});

test("a text without any login is soon looked through", () => {
  const text = `${"a.b-c+".repeat(100_000)}://`;
  expect(soon(() => withoutLogin(text))).toBe(text);
});

test("a record is shown without the logins in it, and stays as it was", () => {
  const record = { sources: [{ repository: "https://ann:secret@host.invalid/a", ref: null }] };
  expect(withoutLogins(record)).toEqual({ sources: [{ repository: "https://host.invalid/a", ref: null }] });
  expect(record.sources[0]?.repository).toContain("secret");
});
