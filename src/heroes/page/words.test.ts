import { expect, test } from "vitest";
import { heroesFor, heroIn } from "../catalogue/catalogue.ts";
import { normalizeLooks } from "../looks/looks-record.ts";
import { onlineCasting } from "./words.ts";

test("where the chosen online hero isn't in the game, the page names who battles in their place", () => {
  const heroes = heroesFor("colosseum").map(({ id }) => id);
  const chosen = normalizeLooks({ online: "michael" });
  const looks = {
    ...chosen,
    saveHero: "brendan",
    game: "colosseum" as const,
    imported: [],
    heroes,
    unreadFile: null,
  };
  const { note } = onlineCasting(heroIn("wes", "colosseum")!, looks);
  expect(note).toBe(
    "Online, you battle as Brendan, your save's hero. Other players see you in your colours.",
  );
});
