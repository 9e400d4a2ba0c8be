/*
 * Plays a Colosseum story as an imported character four times and looks at the variables that each
 * play sets. The character is saved and chosen in a temporary data folder. The plays build on one
 * another: the first makes a folder of files, the second finds it again, the third replaces it
 * after a change of roles, and the last has to do without.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { CAST } from "../../../../world/heroes/cast.ts";
import { writeHeroDisc } from "../../../../world/heroes/hero-disc.ts";
import { heroBattle } from "../../../../world/heroes/hero-files.ts";
import { characterGlb } from "../../../../world/heroes/own/character.ts";
import { fieldModel } from "../../../../world/heroes/people/person-files.ts";
import { useWorkers } from "../../../../world/workers.ts";
import { useFolders } from "../../../main/folders.ts";
import { taskProgress } from "../../../main/tasks/task-slots.ts";
import { GAMES } from "../../../settings/games.ts";
import { setImported } from "../../catalogue/catalogue.ts";
import { WES_BATTLE, WES_FIELD } from "../../catalogue/hero-table.ts";
import { saveLooks } from "../../looks/looks-file.ts";
import { playAsStoryHero } from "../../play/story-hero.ts";
import { convert } from "../convert/convert.ts";
import { characters } from "../importer.ts";

// The real function still runs, and the spy records its calls. `makeImportedHero` calls it just
// when files have to be made, so one call after two plays shows that the second used the first's
// folder.
vi.mock("../../../main/tasks/task-slots.ts", { spy: true });

const data = mkdtempSync(join(tmpdir(), "story-character-"));
useFolders({ data });
afterAll(await useWorkers(join(import.meta.dirname, "../model-import.worker.ts")));
afterAll(() => rmSync(data, { recursive: true }));

test("a character's files are made again for other roles; without them the save keeps its own hero", async () => {
  const glb = await characterGlb();
  const { id } = await characters().save({ label: "Juniper", glb, ...convert(glb) });
  setImported(characters().list());
  saveLooks({ story: id });
  async function played(fieldEntry: number | null) {
    const disc = join(data, "disc.iso");
    // With null the disc stays as the last play left it, so nothing about it asks for new files.
    if (fieldEntry) {
      writeHeroDisc(disc, "colosseum", {
        [WES_FIELD.file]: [{ id: fieldEntry, data: fieldModel(CAST.wes, "colosseum") }],
        [WES_BATTLE]: heroBattle("wes", "colosseum"),
      });
    }
    const variables: Record<string, string> = {};
    await playAsStoryHero({ game: GAMES.colosseum, disc, variables });
    return variables;
  }

  const first = await played(WES_FIELD.entry);
  expect(first.TEKO_PLAYER).toBe("wes");
  expect(await played(null)).toEqual(first);
  expect(vi.mocked(taskProgress).mock.calls).toEqual([["Preparing Juniper…"]]);
  characters().setRoles(id, {});
  const again = (await played(null)).TEKO_HERO_MODEL!;
  expect(existsSync(first.TEKO_HERO_MODEL!)).toBe(false);
  expect(readdirSync(dirname(again))).toEqual([basename(again)]);
  // The archive now has no model under Wes's entry, so making the folder throws,
  // `makeImportedHero` gives null, and no variable is set.
  expect(await played(WES_FIELD.entry + 1)).toEqual({});
}, 120_000);
