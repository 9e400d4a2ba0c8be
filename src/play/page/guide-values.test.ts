/*
 * Checks the values behind the setup guide: which pages it offers, what its notes and source lines
 * say, and what it saves. The guide helper builds each case from a made-up state record, and a
 * test then overrides only the values that it is about. Most sentences are compared whole, so a
 * change to the wording or a count in the guide's tables has to be made here as well.
 */
import { describe, expect, it } from "vitest";
import { NO_DISC, NO_ROM, stateRecord } from "../../../world/page/page-state.ts";
import {
  type Guide,
  type GuideValues,
  guidePages,
  guidePayload,
  guideSourceStatus,
  modelsNote,
  rangeHeading,
  rulesNote,
  savedValues,
  sourceLine,
  turnedOn,
} from "./guide-values.ts";

/**
 * A disc that was found and has no problem, used by each guide below unless a test passes its own
 * pbr.
 */
const disc = { ...NO_DISC, disc: "/discs/Battle Revolution.iso", discFound: true, discProblem: "" };

/**
 * The two arguments stand for different moments: parts is what the record held when the guide
 * opened, and values is what the player changed since. As values are spread last, they win, while
 * gen4Auto still comes from the record.
 */
function guide(values: Partial<GuideValues> = {}, parts: Parameters<typeof stateRecord>[0] = {}): Guide {
  const record = stateRecord({ pbr: disc, usum: NO_ROM, ...parts });
  const saved = savedValues(record);
  return { record, gen4Auto: saved.gen4Auto, values: { ...saved.values, ...values }, building: false };
}

describe("the setup guide", () => {
  it("leaves out the pages of features that the game lacks", () => {
    const record = stateRecord({ chosen: "xd" });
    const pages = (lacking: string) => {
      // Copied at each level, so that one call's missing feature doesn't carry over to the next.
      const currentGame = {
        ...record.currentGame,
        features: { ...record.currentGame.features, [lacking]: false },
      };
      return guidePages({ ...record, currentGame }).map(({ id }) => id);
    };
    expect(pages("pbrAssets")).toEqual(["generations", "randomizer", "extras", "ready"]);
    // Co-op belongs to a single switch and not to a page, so all five pages stay.
    expect(pages("coop")).toHaveLength(5);
  });

  it("names the later Pokémon that are on, and the rules they need", () => {
    const last = guide({ generation7Pokemon: true });
    // The later range spans Generations 5 to 7, but its heading names only the part that is on.
    expect(rangeHeading(last, "later")).toEqual({ name: "Generation 7 Pokémon", line: "Rowlet to Zeraora" });
    expect(rangeHeading(last, "gen4")).toBeNull();
    // Rules 4 are too old for both: Generation 7 needs 7, while Generations 5 and 6 need 6 or 7.
    // With rules 6 and Generation 6 alone, nothing is left to say.
    expect(rulesNote(guide({ generation6Pokemon: true, generation7Pokemon: true, battleRules: 4 }))).toBe(
      "Generation 7 Pokémon use their own moves and abilities only under Sun and Moon rules; Generation 5 and 6 Pokémon use theirs only under X and Y or Sun and Moon rules.",
    );
    expect(rulesNote(guide({ generation6Pokemon: true, battleRules: 6 }))).toBe("");
  });

  it("says whose models come from where, and which Pokémon go without", () => {
    const choices = guide({
      ownModels: "pbr",
      generation4Pokemon: true,
      generation6Pokemon: true,
      generation7Pokemon: true,
    });
    // Generation 4 models were left at their default, yet they count under the Battle Revolution
    // disc along with the game's own.
    expect(sourceLine(choices, "pbr")).toBe(
      "For the game's own 386 Pokémon, and your 107 Generation 4 Pokémon. A file of your own Wii disc: .rvz, .iso or .wbfs.",
    );
    expect(guideSourceStatus(choices, "pbr").text).toBe(
      "✓ Battle Revolution.iso: their models are made from it when you finish.",
    );
    expect(modelsNote(choices)).toEqual({
      text: "The game's own and Generation 4 Pokémon get their models from your Battle Revolution disc. Generation 5 and 6 and Generation 7 Pokémon are Substitute dolls until you choose your 3DS ROM, under Settings → Later generations → Pokémon models.",
      warning: true,
    });
    // Here the dolls were chosen, so the text names no file to add.
    const dolls = guide({ generation4Pokemon: true, gen4Models: "substitute" });
    expect(modelsNote(dolls).text).toBe("Generation 4 Pokémon are Substitute dolls.");
  });

  it("shows why a file can't be used before anything else", () => {
    const choice = {
      ok: false,
      file: "/discs/other.iso",
      message: "It is another game's disc.",
      warning: "",
      at: 0,
    };
    // The disc is still marked as found, but the refused choice comes first and hides the line
    // with the tick.
    const refused = guide({ generation4Pokemon: true }, { pbr: { ...disc, choice } });
    expect(guideSourceStatus(refused, "pbr")).toEqual({
      kind: "error",
      text: "other.iso can't be used. It is another game's disc.",
    });
  });

  it("promises XD no later generations while Colosseum's disc is missing", () => {
    const lacking = guide({ generation4Pokemon: true }, { chosen: "xd", teamDiscReady: false });
    // The name function returns the key itself, so the test doesn't need the Settings screen for
    // names.
    expect(turnedOn(lacking, (key) => key).join()).not.toMatch(/Generation|rules/);
    expect(modelsNote(lacking)).toMatchObject({
      text: expect.stringMatching(/wait for Pokémon Colosseum's disc/),
      warning: true,
    });
    // Choosing it on the Play page is only offered to those who need it.
    const plain = guide({ battleRules: 3 }, { chosen: "xd", teamDiscReady: false });
    expect(modelsNote(plain)).toEqual({ text: "", warning: false });
  });

  it("saves the guide's own choices, and a shown auto as auto", () => {
    const first = guidePayload(guide({ randomizer: true, generation4Pokemon: true }));
    // Generation 4 is newly on, so its randomizer setting goes along; Generation 5 was not
    // touched, so it has no entry.
    expect(first).toMatchObject({ generation4Pokemon: true, randomizerGen4: true, gen4Models: "auto" });
    expect(first).not.toHaveProperty("randomizerGen5");
    expect(guidePayload(guide({ gen4Models: "3ds" }))).toMatchObject({ gen4Models: "3ds" });

    // Generation 4 was on before the guide opened, so its randomizer setting is left out of what
    // is saved.
    const already = guide({ randomizer: true }, { settings: { generation4Pokemon: true } });
    expect(guidePayload(already)).not.toHaveProperty("randomizerGen4");
  });

  it("sums up what is turned on, but for starters that the randomizer chooses", () => {
    // Only values that are true become false; battle rules and model choices keep theirs.
    const off = Object.fromEntries(
      Object.entries(guide().values).map(([key, value]) => [key, value === true ? false : value]),
    );
    expect(turnedOn(guide(off), (key) => key)).toEqual(["Nothing extra: the game plays as the original did"]);
    const on = { ...off, randomizer: true, randomizerStarters: true, chooseStarters: true, expAll: true };
    // chooseStarters is on but missing from the list, because the randomizer picks the starters.
    // The one key generation6Pokemon is named as Generations 5 and 6.
    expect(turnedOn(guide({ ...on, generation6Pokemon: true, battleRules: 7 }), (key) => key)).toEqual([
      "Generation 5 and 6 Pokémon",
      "Sun and Moon battle rules",
      "Randomizer: randomizerStarters",
      "expAll",
    ]);
  });
});
