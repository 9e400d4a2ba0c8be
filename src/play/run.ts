import { existsSync } from "node:fs";
import { join } from "node:path";
import { requireRepo } from "../build/tools/prepare-tools.ts";
import { dataFolder } from "../main/folders.ts";
import { log } from "../main/logs/log.ts";
import { activeGame, config, supports } from "../main/preferences.ts";
import type { OpenglOffer } from "../main/state-record.ts";
import type { EnvironmentOptions } from "../port/settings-environment.ts";
import { texturePackInstalled } from "../port/textures/texture-packs.ts";
import type { Game, GameId } from "../settings/games.ts";
import type { Settings } from "../settings/settings.ts";

/** A game version to play as it is, in place of the chosen game's current one. */
export type Installation = {
  repo: string;
  rom?: string;
  settings?: { textures?: unknown };
};

/** One battle of an online room. */
export type Battle = {
  /** The loopback port on which the game's turns go to the room and back. */
  port: number;
  /** The folders of the players' repainted HD images. */
  looks: readonly string[];
  /** The room's battle rules. */
  rules: unknown;
  /** The player left the room while the game was being prepared. */
  calledOff?(): boolean;
};

export type RunRequest = {
  installation?: Installation | null;
  battle?: Battle | null;
  /** The game starts again after its soft reset. */
  restarted?: boolean;
};

/** One start of the game, from its preparation on: each step adds what the game is given. */
export type Run = {
  readonly game: Game;
  readonly root: string;
  readonly installation: Installation | null;
  readonly battle: Battle | null;
  readonly restarted: boolean;
  /** Others play along, whose games must have the same Pokémon and rules. */
  shared: boolean;
  /** A co-op host's save is played, not the player's own. */
  guest: boolean;
  /** The player's settings. */
  readonly own: Settings;
  /** This run's, which a co-op host may have a say in. */
  settings: Settings;
  disc: string;
  /** What the settings' variables depend on beside the settings. */
  options: EnvironmentOptions;
  /** Variables that the steps give the game; they win over all others. */
  variables: Record<string, string>;
  /** Texture folders before and after all others: the game takes the first image it finds. */
  texturesFirst: string[];
  texturesLast: string[];
  /** What plays again after an offer to draw with OpenGL; nothing for what others take part in. */
  again: OpenglOffer["again"];
};

/** What the launcher and the game keep from play to play: settings, shaders, textures, story files. */
export const playFolder = (): string => join(dataFolder(), "game-cache");

/** There only while the game's last story was started with the Story editor's edits. */
export const storyEditsFile = (game: GameId): string => join(playFolder(), `story-edits-${game}.txt`);

export function newRun({ installation = null, battle = null, restarted = false }: RunRequest): Run {
  const root = installation?.repo ?? requireRepo();
  if (battle && !supports("online")) throw new Error("Online battles are for Pokémon Colosseum for now.");
  const own = settingsFor(root, installation, restarted);
  return {
    game: activeGame(),
    root,
    installation,
    battle,
    restarted,
    shared: battle !== null,
    guest: false,
    own,
    settings: own,
    disc: discOf(installation),
    options: {},
    variables: {},
    texturesFirst: [],
    texturesLast: [],
    again: battle ? null : installation && installation === config.previousInstall ? "playPrevious" : "play",
  };
}

/** The disc that an older version remembers serves only where the one chosen since isn't there. */
function discOf(installation: Installation | null): string {
  return (!existsSync(config.rom) && installation?.rom) || config.rom;
}

/**
 * An installation is played as it is, without HD textures that it lacks. So is a game that starts again: the
 * player may have turned them on in it, and a reset must not end the play.
 */
function settingsFor(root: string, installation: Installation | null, restarted: boolean): Settings {
  const wanted = Boolean(installation?.settings?.textures ?? config.settings.textures);
  const asItIs = installation !== null || restarted;
  const missing = wanted && asItIs && supports("hdTextures") && !texturePackInstalled(root, activeGame().id);
  if (missing && !restarted) {
    log(
      "Playing the installed game without missing HD downloads. Your visual settings are saved for later setup.",
    );
  }
  return { ...config.settings, textures: wanted && !missing };
}
