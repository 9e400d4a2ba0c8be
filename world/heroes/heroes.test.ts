/*
 * Builds each game's full disc and checks that the models named by the catalogue can be found and
 * parsed, with an idle animation and enough textures.
 */
import { expect, test } from "vitest";
import { withDisc } from "../../src/formats/disc/disc.ts";
import { parseModel } from "../../src/formats/models/hsd-model.ts";
import { colosseumPkx } from "../../src/formats/models/xd-model.ts";
import { discHeroesFor, discHeroIn } from "../../src/heroes/catalogue/catalogue.ts";
import { asPkx } from "../../src/heroes/dat/pkx.ts";
import { archivesOf, battleFile, entryOf } from "../../src/heroes/disc-models.ts";
import { fullDisc } from "../index.ts";

test.each(["colosseum", "xd"] as const)(
  "%s's full disc has every model that the catalogue names",
  async (game) => {
    withDisc(await fullDisc(game), (disc) => {
      const read = archivesOf(disc);
      for (const { id } of discHeroesFor(game)) {
        const { stand, field, battle, drawn, previewTextures = [] } = discHeroIn(id, game)!;
        for (const reference of [stand, field, battle, drawn?.stand, drawn?.battle]) {
          if (!reference) continue;
          // The comparison is by identity: a field model that names no idle of its own is judged
          // by animation 2, and the others by 0.
          const { file, entry, idle = field === reference ? 2 : 0 } = reference;
          const own = entry ? asPkx(entryOf(read(file), entry)!) : battleFile(disc, file);
          // Entries have already been through asPkx, so only XD's separate battle files still need
          // converting.
          const { animations, textures } = parseModel(!entry && game === "xd" ? colosseumPkx(own) : own);
          expect(animations[idle], `${id} in ${file}`).toBeGreaterThan(1);
          // The last preview texture is an index, so the count must exceed it.
          expect(textures.length).toBeGreaterThan(previewTextures.at(-1) ?? 1);
        }
      }
    });
  },
  120_000,
);
