/** The launcher updates a player can follow: `stable`, `beta`, or `pr-<number>`, one pull request's preview. */
const CHANNEL = /^(stable|beta|pr-[1-9]\d{0,6})$/;

export const normalizeChannel = (value: unknown): string =>
  typeof value === "string" && CHANNEL.test(value) ? value : "stable";

export function channelLabel(value: unknown): string {
  const channel = normalizeChannel(value);
  if (channel.startsWith("pr-")) return `Pull request #${channel.slice(3)}`;
  return channel === "beta" ? "Beta" : "Stable";
}
