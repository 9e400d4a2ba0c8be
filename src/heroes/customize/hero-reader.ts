/** The heroes of one disc, with their motions. It keeps what it has read and worked out. */
import { withDisc } from "../../formats/disc/disc.ts";
import { parseClip } from "../../formats/models/hsd-model.ts";
import type { BakedClip } from "../../formats/models/model-data.ts";
import { colosseumPkx } from "../../formats/models/xd-model.ts";
import type { GameId } from "../../settings/games.ts";
import { discHeroIn, drawnModel, fieldHero, heroIn } from "../catalogue/catalogue.ts";
import type { DiscHero, ImportedHero, ModelKind, ModelReference } from "../catalogue/hero-record.ts";
import { MICHAEL_BATTLE, MICHAEL_SNAG, WES_BATTLE } from "../catalogue/hero-table.ts";
import { fieldClip, MOTIONS, type Motion, modelFor, motionsOf } from "../catalogue/motions.ts";
import { ROLES, type Role } from "../catalogue/roles.ts";
import type { TextureIndex } from "../colours/hd-images.ts";
import type { Clip } from "../dat/clip-writer.ts";
import { CHANNELS } from "../dat/layout.ts";
import { bareDat } from "../dat/pkx.ts";
import { battleFile } from "../disc-models.ts";
import { currentModel, sourceOf } from "../import/current-model.ts";
import { clipFrames, prepare } from "../import/own-moves.ts";
import { type BattleSources, battleModel } from "../import/story/game-files.ts";
import { withLimbsSet, withTargets } from "../pose/as-drawn.ts";
import { bodyOf } from "../pose/body.ts";
import { carry } from "../pose/carry.ts";
import { movedWith, pairBodies } from "../pose/pairing.ts";
import { SLOT } from "../snag/snag-model.ts";
import type { HeroModel, HeroMotion } from "./answers.ts";
import { idleOf, type ModelFile, modelFile, readModelFile, shownModel } from "./model-files.ts";
import { paintedModel } from "./painted-model.ts";

/** The battle slots in which XD's heroes move as Michael. */
const MICHAELS: readonly number[] = [SLOT.throw, SLOT.ready, SLOT.snag];
/**
 * One shared object for every case without a clip, so it must not be changed.
 */
const NO_CLIP: HeroMotion = { clip: null, from: null };

/** A clip of the game's own hero that others borrow. */
type Loan = { from: string; file: ModelFile; index: number };

/**
 * Asks `has` instead of testing the value, so a remembered null isn't worked out again. Work that
 * throws leaves nothing behind and is tried anew next time. Objects as keys count by identity, and
 * nothing is dropped while the reader lives.
 */
function remembering<Key, Value>(work: (key: Key) => Value): (key: Key) => Value {
  const known = new Map<Key, Value>();
  return (key) => {
    if (!known.has(key)) known.set(key, work(key));
    return known.get(key)!;
  };
}

/** A moved clip as the turntable plays it. */
const asBaked = ({ frames, values }: Clip, fps = 30): BakedClip => ({
  frames,
  fps,
  values,
  particleKeys: [],
  materials: [],
  alphas: [],
});

/**
 * A negative index means no clip. The default covers a slot missing from the list, which arrives
 * as undefined.
 */
const ownClip = (pkx: Uint8Array, index = -1): HeroMotion =>
  index < 0 ? NO_CLIP : { clip: parseClip(pkx, index), from: null };

export type HeroReader = ReturnType<typeof createReader>;

export function createReader(rom: string, game: GameId, userData: string) {
  // Remembered by label, then by the reference object itself; an equal but newly made reference
  // would be read again.
  const filesOf = remembering((label: string) =>
    remembering((model: ModelReference) => readModelFile(rom, game, label, model)),
  );
  const fileOf = ({ label }: DiscHero, model: ModelReference) => filesOf(label)(model);
  const characterFile = remembering((id: string) => modelFile(currentModel(userData, id)));
  const bodies = remembering(({ model }: ModelFile) => bodyOf(model));
  // The lender comes first, then the hero who borrows. Pairing two bodies is done once and serves
  // each motion moved between them.
  const pairings = remembering((source: ModelFile) =>
    remembering((hero: ModelFile) => pairBodies(bodies(source), bodies(hero))),
  );

  /** An imported character's battle model, just as the story loads it. */
  const storyBattle = remembering((id: string): ModelFile => {
    const sources = withDisc(rom, (disc): BattleSources => {
      const wes = battleFile(disc, WES_BATTLE);
      if (game !== "xd") return { wes };
      const [snagXd, throwXd] = [battleFile(disc, MICHAEL_SNAG), battleFile(disc, MICHAEL_BATTLE)];
      return { wes, michael: { snagXd, throwXd } };
    });
    // `roles` is set after the spread so that null wins over whatever `sourceOf` brings.
    const character = { pkx: characterFile(id).pkx, ...sourceOf(userData, id), roles: null };
    const made = battleModel(character, sources);
    return modelFile(game === "xd" ? colosseumPkx(made) : made);
  });

  /** From the lenders' plain models: those are the ones whose clips the game lends. */
  function loanFor(id: string, motion: Motion): Loan | null {
    const wes = discHeroIn("wes", game)!;
    const native = discHeroIn(fieldHero(game), game)!;
    // The game's field hero lends, unless that is the borrower or has no standing model; then Wes
    // does. So Brendan borrows from Michael in XD, and Michael from Wes.
    const lender = native.id !== id && native.stand ? native : wes;
    if (motion.group === "field" && lender.stand) {
      return { from: lender.id, file: fileOf(lender, lender.stand), index: fieldClip(motion, game) };
    }
    if (motion.field) return null;
    const file = fileOf(wes, wes.battle);
    return { from: wes.id, file, index: file.slots[motion.slot ?? 0] ?? -1 };
  }

  // Parses the lender's clip, sets its limbs on the lender's own model, carries it over the
  // pairing, then works out targets on the borrower's model for the joints that moved. The order
  // matters, as each step reads the clip in terms of one of the two skeletons.
  function movedOver(id: string, target: ModelFile, motion: Motion): HeroMotion {
    const loan = loanFor(id, motion);
    if (!loan || loan.index < 0) return NO_CLIP;
    const { from, file, index } = loan;
    const pairing = pairings(file)(target);
    const isMoved = movedWith(pairing);
    const clip = parseClip(file.pkx, index);
    const moved = carry(pairing, withLimbsSet(file.model, clip));
    const reaching = withTargets(target.model, moved, (joint) => isMoved[joint]!);
    return { clip: asBaked(reaching, clip.fps), from };
  }

  // The checks run from the narrowest case to the widest. Vehicles never move and companions only
  // stand, so both are settled before Wes's moves are considered. Only after that does a hero's
  // own clip get its turn, with borrowing as the last resort.
  function discClip(hero: DiscHero, motion: Motion, wesMoves: boolean): HeroMotion {
    const kind = modelFor(hero.id, motion.id, game);
    const model = drawnModel(hero, kind);
    const file = fileOf(hero, model);
    const standing = motion.id === "idle";
    if (hero.vehicle) return NO_CLIP;
    if (hero.companion)
      return standing && file.model.animations.length ? ownClip(file.pkx, model.idle) : NO_CLIP;
    if (wesMoves && hero.id !== "wes") return movedOver(hero.id, file, motion);
    if (standing)
      return ownClip(file.pkx, kind === "stand" ? model.idle : (file.slots[0] ?? idleOf(file.model)));
    if (motion.field) {
      // Field clips fit a hero's field model, or the standing model of the game's field hero. Any
      // other model has to borrow its walk and run.
      const walksItself = kind === "field" || (kind === "stand" && hero.id === fieldHero(game));
      return walksItself ? ownClip(file.pkx, fieldClip(motion, game)) : movedOver(hero.id, file, motion);
    }
    const index = file.slots[motion.slot ?? 0] ?? -1;
    // Wes keeps even an empty slot, which `ownClip` turns into no clip: for battle motions
    // `loanFor` would only offer him his own file.
    return index >= 0 || hero.id === "wes" ? ownClip(file.pkx, index) : movedOver(hero.id, file, motion);
  }

  // The length in frames of the field hero's clip for a role, or null without a standing model to
  // measure.
  const framesFor = remembering(({ slot }: Role) => {
    const native = discHeroIn(fieldHero(game), game)!;
    return native.stand ? clipFrames(bareDat(fileOf(native, native.stand).pkx), slot[game]) : null;
  });

  // Battle motions are taken from the model built for the story, so that the preview moves as the
  // game will.
  function inBattle(id: string, { model }: ModelFile, slot: number): HeroMotion {
    const { pkx, slots } = storyBattle(id);
    const { clip } = ownClip(pkx, slots[slot]);
    if (!clip) return NO_CLIP;
    // The story's model has a joint more, for the ball.
    const joints = clip.values.length / clip.frames / CHANNELS;
    // Values run joint by joint within each frame, and the joints to drop come last. With 53
    // joints in the story, 52 in the model and 9 channels, value 470 belongs to joint 52 and goes,
    // while 477 is joint 0 of the next frame and stays.
    const own = clip.values.filter((_, at) => Math.floor(at / CHANNELS) % joints < model.joints.length);
    return {
      clip: { ...clip, values: own },
      from: game === "xd" && MICHAELS.includes(slot) ? "michael" : "wes",
    };
  }

  // A motion naming an animation plays it untouched, and one with a battle slot comes from the
  // story's model. What is left is looked up as a role.
  function importedClip({ id, roles }: ImportedHero, motion: Motion): HeroMotion {
    if (motion.still) return NO_CLIP;
    const file = characterFile(id);
    if (motion.own !== undefined) return ownClip(file.pkx, motion.own);
    if (motion.slot !== undefined) return inBattle(id, file, motion.slot);
    const role = ROLES.find((one) => one.id === motion.id);
    const own = role ? roles[role.id] : null;
    // Borrows when the role has no animation, or has one beyond those the file holds.
    if (!role || own === null || own >= file.model.animations.length) return movedOver(id, file, motion);
    // Only paced roles are fitted to the length of the game's clip; the others pass null.
    const told = prepare(file.model, parseClip(file.pkx, own), role.id, role.paced ? framesFor(role) : null);
    return { clip: asBaked(told), from: null, own, pace: told.pace };
  }

  return {
    async hero(id: string, kind: ModelKind, index: TextureIndex): Promise<HeroModel> {
      const hero = heroIn(id, game);
      if (!hero) throw new Error("There's no such hero.");
      const { label } = hero;
      // Imported characters have no disc textures to repaint, so the colour lists are empty.
      if (hero.imported)
        return { id, kind, label, model: shownModel(characterFile(id)), hd: 0, refs: [], textures: [] };
      const { model } = fileOf(hero, drawnModel(hero, kind));
      return { id, kind, label, ...(await paintedModel(hero, model, index)) };
    },
    clip(id: string, motionId: string, { wesMoves = false } = {}): HeroMotion {
      const hero = heroIn(id, game);
      // An imported character's list depends on its file and can hold its own animations; disc
      // heroes share the one table.
      const motion = (hero?.imported ? motionsOf(id, game) : MOTIONS).find((one) => one.id === motionId);
      if (!hero || !motion) throw new Error("There's no such motion.");
      return hero.imported ? importedClip(hero, motion) : discClip(hero, motion, wesMoves);
    },
  };
}
