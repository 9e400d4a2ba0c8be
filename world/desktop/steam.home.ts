/*
 * Gives the player's home a Steam folder unless one exists already.
 */
import type { Furnish } from "../home/furnishing.ts";
import { playersSteam } from "./steam.ts";

export const furnish: Furnish = ({ home }) => {
  playersSteam(home);
  return undefined;
};
