import { openAddress } from "../main/desktop.ts";
import { launcherRepository } from "./publishing.ts";

/** The few pages that the launcher opens in the player's browser. The page never names one. */

const HOSTS = ["discord.gg", "discord.com", "zadig.akeo.ie"];

/** Nothing when the page opened; otherwise why there is none to open, which is no failure. */
export type LinkAnswer = { empty: true; message: string } | undefined;

export async function openLink(address: string): Promise<undefined> {
  const { protocol, host, href } = new URL(address);
  const codeHost = launcherRepository()?.web;
  const listed = HOSTS.includes(host) || (codeHost !== undefined && new URL(codeHost).host === host);
  if (protocol !== "https:" || !listed) throw new Error(`The launcher doesn't open ${address}.`);
  await openAddress(href);
}

/** Opens a page that a build of the launcher may not have. */
export const openPublished = async (address: string | null, what: string): Promise<LinkAnswer> =>
  address ? openLink(address) : { empty: true, message: `This build of the launcher has no ${what}.` };
