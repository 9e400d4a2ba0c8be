/*
 * Turns a refused command into the sentence shown to the player. Each exported function is
 * `worded` closed over its own table, spread from the shared ones with the entries for that kind
 * of trade added. The code is looked up first, and the message matters just when the table has no
 * entry for it.
 */
import type { CommandFailed } from "../saves/access/save-access.ts";

/** What the player reads when a save refuses a change; each kind of trade has its own words. */

const NO_MOMENT =
  "The game didn't reach a moment it could trade in: walk around in the field, outside menus and battles";

const ALL = {
  "last-pokemon": "You can't trade your last Pokémon that can battle: keep one in your party.",
  save: "The game couldn't save, so nothing was traded.",
  missing: "That Pokémon isn't in the save any more.",
};

const ORDINARY = {
  ...ALL,
  shadow: "A Shadow Pokémon can't be traded until it's purified.",
  egg: "Eggs can't be traded.",
  unknown: "The game didn't say whether it traded. The launcher looks at your save and finishes the trade.",
};

/** Without a code the message is a failure's whole sentence. */
const worded =
  (sentences: Readonly<Record<string, string>>) =>
  ({ code, message }: CommandFailed): string => {
    // A plain index would also find inherited names such as "constructor" and return something
    // that isn't a sentence.
    if (Object.hasOwn(sentences, code)) return sentences[code]!;
    // For an unlisted code "busy" with the message "wait" this gives "(busy: wait)", and without a
    // message "(busy)".
    return code ? `The game couldn't trade (${message ? `${code}: ${message}` : code}).` : message;
  };

export const shadowtradeError = worded({
  ...ALL,
  "not-shadow": "Only Shadow Pokémon can go to Shadowtrade.",
  lugia: "XD-001 can't be traded.",
  full: "Your party and PC boxes are full: make room for the Pokémon you'll receive.",
  timeout: `${NO_MOMENT}, and try again.`,
  unknown: "The game didn't say whether it traded. Shadowtrade looks at your save and tries again.",
  invalid: "The game refused the Pokémon received. Update the game if Shadowtrade is new to it.",
  entries: "Your save holds as many traded-in Shadow Pokémon as it can: purify some, and the next one comes.",
});

export const onlineTradeError = worded({
  ...ORDINARY,
  full: "Your party and PC boxes are full: make room for the Pokémon you're getting.",
  timeout: `${NO_MOMENT}.`,
  invalid: "The game refused the Pokémon. Update the game if Online Trades are new to it.",
});

export const localTradeError = worded({
  ...ORDINARY,
  full: "That save's party and PC boxes are full.",
  timeout: `${NO_MOMENT}, and trade again.`,
  invalid: "The game refused the Pokémon. Update the game.",
});
