/** A replay's speeds, in tenths of the normal one. */
export const SPEEDS = [5, 10, 20, 40, 80];
export const NORMAL_SPEED = 10;
