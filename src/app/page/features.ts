/**
 * The features of the page, one line each. A feature's module registers its drawing (draw.ts), its page's
 * module and services (services.ts) and its controls while it loads, and brings its own styles.
 */
import "../../page/settings/settings.ts";
import "../../port/page/controls.ts";
import "../../play/page/play-page.ts";
import "../../saves/page/saves-page.ts";
import "../../packs/page/entry.ts";
import "../../pokedex/page/entry.ts";
import "../../story/page/entry.ts";
import "../../pokemon/page/entry.ts";
import "../../teams/page/entry.ts";
import "../../online/page/entry.ts";
import "../../heroes/page/entry.ts";
import "../../pokemon/editor/page/entry.ts";
import "../../jukebox/page/entry.ts";
import "../../integrations/page/entry.ts";
import "../../pokemon/gba/page/gba-tab.ts";
