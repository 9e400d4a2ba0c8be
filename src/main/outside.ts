import { net } from "electron";

/**
 * Asks a server on the internet. The shell answers every `https` address itself, for the page; the launcher's
 * own requests go past that.
 */
export const fetchOutside = (url: string, init?: RequestInit): Promise<Response> =>
  net.fetch(url, { ...init, bypassCustomProtocolHandlers: true });
