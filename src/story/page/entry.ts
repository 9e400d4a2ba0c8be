/*
 * Offers the Story editor as a page whose code is imported lazily.
 */
import "./story.css";
import "./your-save.ts";
import { lazyPage } from "../../page/lazy-page.ts";
import type { Services } from "../../page/services.ts";

export const storyServices = {
  tekoStoryEditor: lazyPage(() => import("./story-page.ts")),
} satisfies Partial<Services>;
