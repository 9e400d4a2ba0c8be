/** The changelog that this world's launcher has published, around the version that runs. */

const MULTIPLAYER =
  "Multiplayer: Rooms remember their rules. A room that you open again starts with the format, clauses and level cap of your last one, so an evening of rematches needs no setting up. Whoever joins sees those rules before choosing a team, and a team that breaks one of them is told which member and why, instead of being turned away at the door.";

/**
 * The entries differ in shape on purpose of coverage: one has launcher and game changes, one is a
 * hotfix that names the version it mends and has no launcher list at all, and one has a single
 * launcher change. Some changes open with a topic and a colon, others are plain sentences.
 */
const RELEASES = [
  {
    version: "0.2.0",
    date: "2026-12-18",
    title: "The winter release",
    launcher: [
      MULTIPLAYER,
      "Saves: Backups are named after your party. Each one shows the six Pokémon you had with you.",
      "The Jukebox keeps its place between starts.",
      "Fixed the Play button losing its focus after a soft reset.",
      "Fixed HD textures being downloaded twice after a language change.",
    ],
    game: {
      version: "2.0",
      changes: [
        "Battles start sooner: the opening camera sweep can be skipped with A.",
        "Shadow Pokémon show their heart gauge in the party menu, so you can tell at a glance who is ready for the Relic Stone.",
        "Fixed a crash in The Under when the lift was called twice.",
      ],
    },
  },
  {
    version: "0.0.9",
    date: "2026-11-22",
    title: "A fix for Mt. Battle",
    hotfixFor: "0.0.8",
    game: { version: "0.9", changes: ["Fixed the break room's PC forgetting its last box."] },
  },
  {
    version: "0.0.8",
    date: "2026-11-20",
    title: "Widescreen",
    launcher: [
      "Controls: Every button can be changed. Press the one you want, on a keyboard or a controller.",
    ],
    game: { version: "0.8", changes: ["The whole game plays in 16:9 and 16:10, menus included."] },
  },
];

/**
 * The running version is added last, though by its date it belongs right after the first entry, so
 * the list is not in order of date. Its launcher list is empty rather than absent. It should
 * differ from the fixed versions, or two entries would share one. The array is new at each call,
 * but the fixed entries in it are shared between calls.
 */
export const worldNotes = (running: string) => ({
  releases: [
    ...RELEASES,
    {
      version: running,
      date: "2026-12-04",
      launcher: [],
      game: { version: "1.0", changes: ["Both games play from start to end."] },
      title: "Two games",
    },
  ],
  beta: {
    launcher: ["Replays can be watched at half speed."],
    game: ["Fixed Wes's coat clipping through his bike."],
  },
});
