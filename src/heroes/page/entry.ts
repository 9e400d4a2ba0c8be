import "./customize.css";
import { lazyPage } from "../../page/lazy-page.ts";
import type { Services } from "../../page/services.ts";

const page = lazyPage(() => import("./customize-page.ts"));
export const heroesServices = {
  tekoCustomize: { ...page, reset: () => page.loaded()?.reset() },
} satisfies Partial<Services>;
