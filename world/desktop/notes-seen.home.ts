import { readFileSync } from "node:fs";
import type { Furnish } from "../home/furnishing.ts";

/** Someone who has played for long has read this launcher's notes, so What's new doesn't open by itself. */
export const furnish: Furnish = () => ({
  changelogSeen: JSON.parse(readFileSync(new URL("../../package.json", import.meta.url), "utf8")).version,
});
