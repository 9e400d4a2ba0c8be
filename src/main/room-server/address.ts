import addresses from "./addresses.json" with { type: "json" };

/** One address for rooms, co-op, trades, usage and reports. */
export const endpoint = (env: NodeJS.ProcessEnv = process.env): string =>
  (env.TEKO_TELEMETRY_URL || addresses.roomServer).replace(/\/+$/, "");
export const NO_ANSWER = "The room server didn't answer.";
export const UNREACHABLE = "Couldn't reach the room server.";
