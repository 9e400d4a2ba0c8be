import { statSync } from "node:fs";
import { join } from "node:path";
import { attempt } from "../main/files/files.ts";
import { changeConfig, config } from "../main/preferences.ts";
import { cardFileName } from "./files/card-files.ts";
import { readCard } from "./model/card.ts";

/** Which of Colosseum's saves have had WISHMAKER Jirachi: each is given one. */

/** A file's time loses up to a millisecond each time that it is backed up or restored. */
const INEXACT_MS = 1000;

/** With the time at which it was written. */
export const colosseumSave = (card: string) =>
  attempt(() => {
    const save = readCard(card, "colosseum");
    return save && { ...save, time: statSync(join(card, cardFileName("colosseum"))).mtimeMs };
  });

/** A backup from before the gift hasn't had it. Away from the game a save changes without being counted. */
export function hadJirachi({ trainerId, saveCount, time }: NonNullable<ReturnType<typeof colosseumSave>>) {
  const given = config.jirachiSaves[trainerId];
  // An earlier launcher kept only whose save it was.
  if (!given) return config.jirachiTrainers.includes(trainerId);
  return saveCount === given.count ? time > given.time - INEXACT_MS : saveCount > given.count;
}

/** For a save that was just brought back: one from before the gift can still have it once it is played on. */
export function forgetLaterGift(card: string): void {
  const save = colosseumSave(card);
  if (!save || !config.jirachiSaves[save.trainerId] || hadJirachi(save)) return;
  const { [save.trainerId]: _later, ...jirachiSaves } = config.jirachiSaves;
  const jirachiTrainers = config.jirachiTrainers.filter((id) => id !== save.trainerId);
  // The save is back, whatever becomes of this.
  attempt(() => changeConfig({ jirachiTrainers, jirachiSaves }));
}
