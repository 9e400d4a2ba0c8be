/*
 * Declares the port's channels by name, with the types of their arguments, answers and event
 * payload.
 */
import { event, request } from "../main/bridge.ts";

export const portChannels = {
  "save-prompts": request<[images: Record<string, string>], void>(),
  "open-languages": request<[], string>(),
  "open-custom-textures": request<[], string>(),
};

export const portEvents = {
  "pokemon-changed": event<string | undefined>(),
};
