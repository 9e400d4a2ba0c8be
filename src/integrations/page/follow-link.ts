import { setMessage } from "../../page/message-bar.ts";
import type { LinkAnswer } from "../links.ts";

/** Says so, without alarm, when this build of the launcher has no such page to open. */
export async function followLink(asked: Promise<LinkAnswer>): Promise<void> {
  const answer = await asked;
  if (answer) setMessage(answer.message);
}
