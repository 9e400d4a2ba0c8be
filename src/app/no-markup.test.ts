import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

/** Every way to make elements of a text. Without them no name, whoever chose it, can become more than text. */
const FROM_TEXT =
  /\b(innerHTML|outerHTML|insertAdjacentHTML|setHTML|parseHTML|DOMParser|createContextualFragment|srcdoc|document\.write|lit-html\/(static|directives\/unsafe))/i;

test("nothing in the launcher makes elements of a text", () => {
  const root = join(import.meta.dirname, "..");
  const sources = readdirSync(root, { recursive: true, encoding: "utf8" }).filter((one) =>
    /(?<!\.test)\.(ts|html)$/.test(one),
  );
  expect(sources).toContain(join("page", "draw.ts"));
  expect(sources.filter((one) => FROM_TEXT.test(readFileSync(join(root, one), "utf8")))).toEqual([]);
});
