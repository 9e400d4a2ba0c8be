import "./customize.css";
import { lazyPage } from "../../page/lazy-page.ts";
import { provide } from "../../page/services.ts";

const page = lazyPage(() => import("./customize-page.ts"));
provide({ tekoCustomize: { ...page, reset: () => page.loaded()?.reset() } });
