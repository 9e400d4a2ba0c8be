/** The rides between places. Each is one model that holds its rider, below one of the vehicle's joints. */
import type { GameId } from "../../settings/games.ts";
import { PEOPLE_ARCHIVE } from "../catalogue/hero-table.ts";

export type Vehicle = {
  /** Its entry in each of the archives. */
  id: number;
  name: string;
  archives: readonly string[];
  /** The rider's first joint, and how many the rider has. */
  rider: number;
  joints: number;
};

const WORLD_MAP = "world_map.fsys";
const XD_MAP = "worldmap_char.fsys";

export const VEHICLES: Readonly<Record<GameId, readonly Vehicle[]>> = {
  colosseum: [
    // With Rui; the people archive's copy has more joints before the rider.
    { id: 0x0c6b0400, name: "bike_hizuki", archives: [WORLD_MAP], rider: 93, joints: 54 },
    { id: 0x0c6b0400, name: "bike_hizuki", archives: [PEOPLE_ARCHIVE], rider: 102, joints: 54 },
    // With Umbreon and Espeon; it also stands parked at Outskirt Stand.
    {
      id: 0x0c6c0400,
      name: "bike_pokemon",
      archives: [WORLD_MAP, "s1_out.fsys", PEOPLE_ARCHIVE],
      rider: 115,
      joints: 54,
    },
  ],
  xd: [
    // Where the rider is joint 85, Jovi sits behind him and her joints come first.
    { id: 0x206d0400, name: "scooter_0100", archives: [XD_MAP], rider: 2, joints: 77 },
    { id: 0x206e0400, name: "scooter_1100", archives: [XD_MAP], rider: 85, joints: 79 },
    {
      id: 0x206f0400,
      name: "scooter_2100",
      archives: [XD_MAP, "d3_out.fsys", PEOPLE_ARCHIVE],
      rider: 2,
      joints: 82,
    },
    { id: 0x20700400, name: "scooter_3100", archives: [XD_MAP], rider: 85, joints: 83 },
    // The scooter that hovers, once for each costume.
    { id: 0x20710400, name: "scooter_4100", archives: [XD_MAP], rider: 2, joints: 77 },
    { id: 0x20720400, name: "scooter_5100", archives: [XD_MAP], rider: 2, joints: 81 },
    { id: 0x20730400, name: "scooter_6100", archives: [XD_MAP], rider: 2, joints: 84 },
  ],
};

/** Where in a hero's ride folder the game looks for that entry of that archive. */
export const vehicleFile = (archive: string, id: number): string =>
  `${archive.replace(/\.fsys$/, "")}/${id.toString(16).padStart(8, "0")}.dat`;

export function unexpectedVehicle({ name }: Vehicle): never {
  throw new Error(`${name} isn't as expected.`);
}
