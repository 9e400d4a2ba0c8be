/** How long the settings take at every save and every start of the game. */

import { normalizeSettings } from "../../src/port/settings.ts";
import { buildEnvironment } from "../../src/port/settings-environment.ts";
import type { Row } from "./row.ts";

export function settings(): Row[] {
  const saved = JSON.parse(
    JSON.stringify(normalizeSettings({ randomizer: true, battleRules: 7, hdText: "off" })),
  );
  const times = Array.from({ length: 2000 }, () => {
    const start = performance.now();
    buildEnvironment(normalizeSettings(saved), "/discs/Colosseum.iso", "/games/colosseum");
    return performance.now() - start;
  });
  const median = times.sort((a, b) => a - b)[times.length / 2] as number;
  return [
    { name: "Normalising the settings and building the game's environment, in ms", value: median, goal: 1 },
  ];
}
