/** How long the settings take at every save and every start of the game. */
import { buildEnvironment } from "../../src/port/settings-environment.ts";
import { normalizeSettings } from "../../src/settings/settings.ts";
import { median, type Row, took } from "../measuring.ts";

export function settings(): Row[] {
  const saved = JSON.parse(
    JSON.stringify(normalizeSettings({ randomizer: true, battleRules: 7, hdText: "off" })),
  );
  const start = () => buildEnvironment(normalizeSettings(saved), "/discs/Colosseum.iso", "/games/colosseum");
  return [
    {
      name: "Normalising the settings and building the game's environment, in ms",
      value: median(Array.from({ length: 2000 }, () => took(start))),
      goal: 1,
    },
  ];
}
