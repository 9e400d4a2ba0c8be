import { loadTransfer } from "../../generations/data-files.ts";

export const FIRST_GEN6_ITEM = 0x28a;
export const FIRST_GEN7_ITEM = 0x2ec;

/** The later games' numbers of the game's items from `FIRST_GEN6_ITEM` on, row by row. */
const LATER_ITEMS = [
  // Assault Vest to Sachet
  640, 538, 540, 639, 541, 542, 543, 544, 545, 546, 547, 539, 648, 649, 650, 564, 644, 686, 687, 688, 116,
  117, 118, 119, 537, 646, 647,
  // Mega Stones and the two orbs
  659, 660, 678, 661, 770, 762, 679, 760, 656, 675, 671, 676, 672, 662, 663, 658, 761, 670, 680, 666, 669,
  753, 664, 752, 657, 754, 681, 667, 665, 682, 759, 767, 755, 668, 677, 763, 769, 758, 684, 685, 535, 534,
  768, 683, 673, 674, 756, 757, 764,
  // Z-Crystals
  776, 782, 785, 783, 784, 788, 787, 789, 792, 777, 778, 780, 779, 786, 781, 790, 791, 793, 794, 805, 804,
  806, 803, 798, 799, 800, 801, 802, 926, 925, 924, 921, 922, 923,
  // Electric Seed to Adrenaline Orb, then the Memories
  881, 882, 883, 884, 879, 880, 846, 909, 919, 918, 915, 920, 904, 912, 905, 910, 914, 907, 917, 906, 916,
  908, 911, 913,
];

/** A Generation 4 item as the game's; 0 for one that it lacks. */
export const dsItem = (number: number): number => (number && loadTransfer().items[number]) || 0;

/** A Generation 5 to 7 item as the game's. The older items keep their numbers in those games. */
export function laterItem(number: number): number {
  const index = LATER_ITEMS.indexOf(number);
  return index < 0 ? dsItem(number) : FIRST_GEN6_ITEM + index;
}
