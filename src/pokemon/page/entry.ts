/*
 * Brings in the styles at once and the page's code on demand. `resetDex` does nothing until that
 * code has been loaded.
 */
import "../ecards/page/ecards.css";
import "../import/page/import.css";
import "./sheet/sheet.css";
import "./pokemon-page.css";
import "./trade/trade.css";
import { lazyPage } from "../../page/lazy-page.ts";
import type { Services } from "../../page/services.ts";

const page = lazyPage(() => import("./pokemon-page.ts"));
export const pokemonServices = {
  tekoPokemon: { ...page, resetDex: () => page.loaded()?.resetDex() },
} satisfies Partial<Services>;
