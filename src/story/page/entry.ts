import "./story.css";
import "./your-save.ts";
import { lazyPage } from "../../page/lazy-page.ts";
import { provide } from "../../page/services.ts";

provide({ tekoStoryEditor: lazyPage(() => import("./story-page.ts")) });
