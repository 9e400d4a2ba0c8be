import { shippedRecord } from "../main/releases.ts";
import { recordOf, textOf } from "../rules/values.ts";

/**
 * Where the launcher is published, from the shipped `publishing.json`. Whatever that file doesn't name is
 * absent, and what needs it says so.
 */

/** The launcher's repository, and the addresses under which its code host serves it. */
export type Repository = {
  owner: string;
  name: string;
  /** Pages for people. */
  web: string;
  /** The releases interface. */
  api: string;
  /** Single files of a branch. */
  raw: string;
  /** The releases' files. */
  downloads: string;
};

const GITHUB = {
  web: "https://github.com",
  api: "https://api.github.com",
  raw: "https://raw.githubusercontent.com",
};

const published = () => shippedRecord("publishing.json") ?? {};

export function launcherRepository(): Repository | null {
  const { repository, host } = published();
  const [, owner, name] = /^([\w.-]+)\/([\w.-]+)$/.exec(textOf(repository)) ?? [];
  if (!owner || !name) return null;
  const { web, api, raw, downloads } = recordOf(host);
  return {
    owner,
    name,
    web: textOf(web) || GITHUB.web,
    api: textOf(api) || GITHUB.api,
    raw: textOf(raw) || GITHUB.raw,
    downloads: textOf(downloads) || textOf(web) || GITHUB.web,
  };
}

function addressOf(service: "web" | "api" | "raw", path: string): string | null {
  const repository = launcherRepository();
  if (!repository) return null;
  const base = service === "api" ? `${repository.api}/repos` : repository[service];
  return `${base}/${repository.owner}/${repository.name}/${path}`;
}

export const releasesPage = (): string | null => addressOf("web", "releases/latest");
export const releasesInterface = (path: string): string | null => addressOf("api", path);
export const filePage = (file: string): string | null => addressOf("web", `blob/main/${file}`);
export const rawFile = (file: string): string | null => addressOf("raw", `main/${file}`);

export const discordInvite = (): string | null => textOf(published().discordInvite) || null;

export const artworkAddress = (game: string, suffix: string): string | null =>
  textOf(recordOf(recordOf(published().steamArtwork)[game])[suffix]) || null;
