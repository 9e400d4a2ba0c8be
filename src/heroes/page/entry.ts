import "./customize.css";
import { teko } from "../../page/bridge.ts";
import { lazyPage } from "../../page/lazy-page.ts";
import { setMessage } from "../../page/message-bar.ts";
import type { Services } from "../../page/services.ts";

teko.onStoryHeroFailed((sentence) => setMessage(sentence, true));

const page = lazyPage(() => import("./customize-page.ts"));
export const heroesServices = {
  tekoCustomize: { ...page, reset: () => page.loaded()?.reset() },
} satisfies Partial<Services>;
