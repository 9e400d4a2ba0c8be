// biome-ignore-all assist/source/organizeImports: styles, and drawings of one step, follow this order.
import { useServices } from "../../page/services.ts";
import { settingsServices } from "../../page/settings/settings.ts";
import { controlsServices } from "../../port/page/controls.ts";
import { playServices } from "../../play/page/play-page.ts";
import "../../saves/page/saves-page.ts";
import { packsServices } from "../../packs/page/entry.ts";
import { pokedexServices } from "../../pokedex/page/entry.ts";
import { storyServices } from "../../story/page/entry.ts";
import { pokemonServices } from "../../pokemon/page/entry.ts";
import "../../teams/page/entry.ts";
import { onlineServices } from "../../online/page/entry.ts";
import { heroesServices } from "../../heroes/page/entry.ts";
import "../../pokemon/editor/page/entry.ts";
import { jukeboxServices } from "../../jukebox/page/entry.ts";
import { integrationServices } from "../../integrations/page/entry.ts";
import "../../pokemon/gba/page/gba-tab.ts";

/** Each feature's entry wires its controls and names its drawing while it loads; here the frame gets its services. */
useServices({
  ...heroesServices,
  ...jukeboxServices,
  ...onlineServices,
  ...packsServices,
  ...settingsServices,
  ...playServices,
  ...pokedexServices,
  ...pokemonServices,
  ...controlsServices,
  ...storyServices,
  ...integrationServices,
});
