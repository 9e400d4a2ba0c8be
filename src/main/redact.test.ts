import { expect, test } from "vitest";
import { withoutLogin } from "./redact.ts";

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
