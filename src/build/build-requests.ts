/*
 * Answers the page's requests about building by handing each to the function that does the work.
 * Downloads, builds, measuring and removals run inside exclusive under a task kind and a label,
 * while the file and folder choices call their chooser with the sender directly. Handlers whose
 * work changes the launcher's state read state() after it, so the page gets the new record rather
 * than the task's own result. The two removals ask first, and answer with CANCELLED when the
 * player declines.
 */
import type { Answers } from "../main/bridge.ts";
import { confirmed } from "../main/dialogs.ts";
import type { StateRecord } from "../main/state-record.ts";
import { exclusive } from "../main/tasks/tasks.ts";
import { chooseGameSource } from "../port/source/source-tasks.ts";
import { recordOf } from "../rules/values.ts";
import type { SourceInput } from "../settings/game-source.ts";
import type { buildChannels } from "./build-channels.ts";
import { build } from "./build-game.ts";
import { chooseLocation, chooseRepo, chooseRom, chooseTeamDisc, setUpAnew } from "./choose-files.ts";
import { clean, removeBuildTools } from "./cleanup.ts";
import { installTextures } from "./hd-visuals.ts";
import { installPort } from "./port-source.ts";
import { buildToolsFolder, ensureBuildTools, toolEnv } from "./tools/prepare-tools.ts";

const CANCELLED = { cancelled: true } as const;

/** What the page asks to have built, set up, chosen and cleaned up. */
export const buildRequests = ({ state }: { state: () => StateRecord }) => {
  /** Runs a task, or a choice, and answers with what the launcher is like afterwards. */
  const thenState = async (work: Promise<unknown>): Promise<StateRecord> => {
    // The state is read only once the work has settled, so it includes what the work changed. If
    // the work rejects, state() isn't reached and the page gets the error.
    await work;
    return state();
  };
  return {
    "install-port": () => exclusive("source", "Download port source", installPort),
    "install-textures": () => exclusive("textures", "Install HD textures", () => installTextures()),
    // With true a version that is already current is built anew, in another folder, instead of
    // being reported as up to date.
    build: () => exclusive("build", "Build game", () => build(true)),
    "set-game-source": (_, source) => {
      // Null or nothing from the page becomes null, which goes back from a chosen repository to
      // the version the launcher's release pins.
      const input = source ? (recordOf(source) as SourceInput) : null;
      const choose = () => chooseGameSource(input, { ensureBuildTools, toolEnv });
      return thenState(exclusive("other", "Choose game source", choose));
    },

    "choose-rom": (sender) => thenState(chooseRom(sender)),
    "choose-team-disc": (sender) => thenState(chooseTeamDisc(sender)),
    "choose-repo": (sender) => thenState(chooseRepo(sender)),
    "choose-location": (sender) => thenState(chooseLocation(sender)),
    "set-up-anew": (sender) => thenState(setUpAnew(sender)),

    "clean-preview": () => exclusive("measuring", "Preview cleanup", () => clean(true)),
    clean: (sender) =>
      exclusive("cleaning", "Clean build output", async () => {
        // Asked within the task, so the question and the removal belong to one run of exclusive.
        const sure = await confirmed(sender, {
          message: "Remove files the launcher can make again?",
          detail: "The next play may take longer. Your disc file and saved games will be kept.",
          button: "Free up space",
        });
        return sure ? clean(false) : CANCELLED;
      }),
    "remove-build-tools": async (sender) => {
      const removed = await exclusive("other", "Remove build tools", async () => {
        const sure = await confirmed(sender, {
          message: "Remove the build tools?",
          detail: `They take a few GB in ${buildToolsFolder()} and are only needed to build the game, which plays without them. The launcher downloads them again when it next needs them: to update or rebuild the game, or to set up HD visuals. Your game, disc file and saved games are kept.`,
          button: "Remove build tools",
        });
        if (sure) await removeBuildTools();
        return sure;
      });
      // The answer tells whether the tools went: state() is read after the task has ended, and a
      // declined question gives CANCELLED without reading it.
      return removed ? state() : CANCELLED;
    },
  } satisfies Partial<Answers<typeof buildChannels>>;
};
