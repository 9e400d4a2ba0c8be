import "../ecards/page/ecards.css";
import "../import/page/import.css";
import "./sheet/sheet.css";
import "./pokemon-page.css";
import "./trade/trade.css";
import { lazyPage } from "../../page/lazy-page.ts";
import { provide } from "../../page/services.ts";

const page = lazyPage(() => import("./pokemon-page.ts"));
provide({ tekoPokemon: { ...page, resetDex: () => page.loaded()?.resetDex() } });
