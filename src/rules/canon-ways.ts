/** Where the DS and 3DS games have a Pokémon evolve otherwise than this game, by the number of what it becomes. */

export const CANON_WAYS: Readonly<Record<number, string>> = {
  573: "In Black and White, it evolves with a Shiny Stone. This game has none, so it evolves at level 35.",
  609: "In Black and White, it evolves with a Dusk Stone. This game has none, so it evolves at level 50.",
  671: "In X and Y, it evolves with a Shiny Stone. This game has none, so it evolves at level 35.",
  681: "In X and Y, it evolves with a Dusk Stone. This game has none, so it evolves at level 45.",
  687: "In X and Y, it evolves at level 30 while the 3DS is held upside down. This game has nothing like it, so level 30 alone does.",
  697: "In X and Y, it evolves at level 39 in the day. This game keeps no time of day, so level 39 alone does.",
  699: "In X and Y, it evolves at level 39 at night. This game keeps no time of day, so level 39 alone does.",
  700: "In X and Y, it evolves as it levels up knowing a Fairy-type move with two hearts of Affection in Pokémon-Amie. This game has no Affection, so high friendship stands in, as from Sword and Shield on.",
  706: "In X and Y, it evolves at level 50 while it rains. This game has no rain out of battle, so level 50 alone does.",
  791: "In Sun and Ultra Sun, it evolves at level 53. This game has no versions, so Cosmoem becomes Solgaleo from level 53 holding a Sun Stone.",
  792: "In Moon and Ultra Moon, it evolves at level 53. This game has no versions, so Cosmoem becomes Lunala from level 53 holding a Moon Stone.",
  10775:
    "In Sun and Moon, it evolves at level 20 at night. This game keeps no time of day, so level 20 alone does.",
  10778: "In Sun and Moon, it evolves with an Ice Stone. This game has none, so it evolves at level 35.",
  10780: "In Sun and Moon, it evolves with an Ice Stone. This game has none, so it evolves at level 35.",
  10878:
    "In Sun and Moon, it evolves at level 25 at night. This game keeps no time of day, so Rockruff becomes it from level 25 holding a Moon Stone, and the Midday Form otherwise.",
  10879:
    "In Ultra Sun and Ultra Moon, a Rockruff with Own Tempo evolves into it at level 25 in the evening. This game keeps no time of day, so level 25 alone does.",
};

/** The forms that nothing in this game evolves into. */
export const REGIONAL_ONLY: Readonly<Record<number, { from: number; note: string }>> = {
  10776: {
    from: 25,
    note: "In Sun and Moon, Pikachu evolves into it with a Thunder Stone in Alola. In this game, a Thunder Stone gives the usual Raichu.",
  },
  10790: {
    from: 102,
    note: "In Sun and Moon, Exeggcute evolves into it with a Leaf Stone in Alola. In this game, a Leaf Stone gives the usual Exeggutor.",
  },
  10791: {
    from: 104,
    note: "In Sun and Moon, Cubone evolves into it at level 28 at night in Alola. In this game, level 28 gives the usual Marowak.",
  },
};
