/** Raise a builder's version whenever what it makes changes: every disc's files are then made again. */
export const FIELD_VERSION = 3;
export const SNAG_VERSION = 4;
export const VEHICLES_VERSION = 1;
export const LOOK_VERSION = 4;
export const STORY_COLORS_VERSION = 5;
export const IMPORTED_VERSION = 7;
