/** Makes the full discs and the lived-in world ahead of the tests, none of which should spend its time on that. */
import { prepareFirstPlays, prepareWorlds } from "./lived-in.ts";

await Promise.all([prepareWorlds(), prepareFirstPlays()]);
