import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { worldNotes } from "../desktop/notes.ts";
import { serveArtwork } from "../desktop/steam-artwork.ts";
import type { WorldServer } from "./server.ts";

/** Where this world's launcher is published: its releases, their update feeds, its changelog and its artwork. */

const REPOSITORY = "world/launcher";

export const LAUNCHER_VERSION: string = JSON.parse(
  readFileSync(new URL("../../package.json", import.meta.url), "utf8"),
).version;

type Release = { tag_name: string; name: string; prerelease: boolean; draft: false; published_at: string };

/** Each processor but x64 has a feed of its own. */
const FEED = `latest-linux${process.arch === "x64" ? "" : `-${process.arch}`}.yml`;

export function startCodeHost(server: WorldServer) {
  let releases: Release[] = [];
  const json = (path: string, value: unknown) => server.serve(path, { body: JSON.stringify(value) });
  const filesOf = (tag: string) => `/${REPOSITORY}/releases/download/${tag}`;

  function list(): void {
    json(`/api/v3/repos/${REPOSITORY}/releases`, releases);
    json(
      `/api/v3/repos/${REPOSITORY}/releases/latest`,
      releases.find(({ prerelease }) => !prerelease),
    );
    const entries = releases.map(
      ({ tag_name, name }) =>
        `<entry><link href="/${REPOSITORY}/releases/tag/${tag_name}"/><title>${name}</title><content>Notes</content></entry>`,
    );
    server.serve(`/${REPOSITORY}/releases.atom`, { body: `<feed>${entries.join("")}</feed>` });
  }

  /** Makes this version Stable's latest, or that of a channel; gives the path of its AppImage on the server. */
  function publish(version: string, appImage: string | Uint8Array, channel?: string): string {
    const tag = channel ?? `v${version}`;
    const file = `Quarn-Launcher-${version}.AppImage`;
    const sha512 = createHash("sha512").update(appImage).digest("base64");
    const size = Buffer.from(appImage).length;
    const feed = `version: ${version}\nfiles:\n  - url: ${file}\n    sha512: ${sha512}\n    size: ${size}\n`;
    server.serve(`${filesOf(tag)}/${FEED}`, { body: feed });
    server.serve(`${filesOf(tag)}/${file}`, { body: appImage });
    const release = { tag_name: tag, name: `Launcher ${version}`, prerelease: channel !== undefined };
    const others = releases.filter(({ tag_name }) => tag_name !== tag);
    releases = [{ ...release, draft: false, published_at: "2026-12-18T09:00:00Z" }, ...others];
    list();
    return `${filesOf(tag)}/${file}`;
  }

  const publishNotes = (notes: unknown) => json(`/raw/${REPOSITORY}/main/changelog.json`, notes);

  publish(LAUNCHER_VERSION, "");
  publishNotes(worldNotes(LAUNCHER_VERSION));
  const host = {
    web: "https://code.invalid",
    api: server.url("/api/v3"),
    raw: server.url("/raw"),
    downloads: server.url(""),
  };
  const discordInvite = "https://code.invalid/world/chat";
  return {
    shipped: {
      "publishing.json": { repository: REPOSITORY, host, discordInvite, steamArtwork: serveArtwork(server) },
    },
    server,
    publish,
    publishNotes,
    /** The path of a channel's feed on the server. */
    feedOf: (channel: string) => `${filesOf(channel)}/${FEED}`,
  };
}
