import type { Furnish } from "../home/furnishing.ts";
import { LAUNCHER_VERSION } from "../servers/code-host.ts";

/** Someone who has played for long has read this launcher's notes, so What's new doesn't open by itself. */
export const furnish: Furnish = () => ({ changelogSeen: LAUNCHER_VERSION });
