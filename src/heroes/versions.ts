/** Raise a builder's version whenever what it makes changes: every disc's files are then made again. */
export const FIELD_VERSION = 4;
export const SNAG_VERSION = 6;
export const VEHICLES_VERSION = 2;
export const LOOK_VERSION = 4;
export const STORY_COLORS_VERSION = 5;
export const IMPORTED_VERSION = 8;
/** Of a character's own model, which is kept with it and then converted again. */
export const CONVERTER_VERSION = 3;
