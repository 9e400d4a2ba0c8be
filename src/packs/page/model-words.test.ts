/*
 * Checks which button the banners offer as the game, the team disc, the ROM and the rules vary.
 */
import { expect, test } from "vitest";
import { stateRecord } from "../../../world/page/page-state.ts";
import { SOURCE_IDS } from "../source-names.ts";
import { bannerOf } from "./model-words.ts";

test("XD's banner asks for Colosseum's disc, without which the models it lacks would never reach the game", () => {
  const banners = (parts: Parameters<typeof stateRecord>[0], wanted = 107) => {
    const record = stateRecord({ settings: { generation4Pokemon: true }, ...parts });
    const pbr = { ...record.pbr, supported: true, wanted, made: 0 };
    // A source without a banner adds nothing to the list, so an empty array means no banner at
    // all.
    return SOURCE_IDS.flatMap((id) => bannerOf({ ...record, pbr }, id)?.action ?? []);
  };
  expect(banners({ chosen: "xd", teamDiscReady: false })).toEqual(["Choose disc"]);
  // With 0 models wanted, the rules alone decide: 6 asks for the disc, 3 shows no banner.
  const plays = (battleRules: number) =>
    banners({ chosen: "xd", teamDiscReady: false, settings: { battleRules } }, 0);
  expect([plays(6), plays(3)]).toEqual([["Choose disc"], []]);
  expect(banners({ chosen: "xd" })).toEqual(["Open Settings"]);
  expect(banners({ romReady: false, teamDiscReady: false })).toEqual(["Open Settings"]);
});
