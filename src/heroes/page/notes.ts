import { pressNote } from "../../page/parts/press-note.ts";
import { draw } from "./page-looks.ts";

const note = (id: string) => pressNote(id, () => draw(), "hero-note");

export const shareNote = note("customize-share-note");
export const modelNote = note("customize-model-note");
export const importNote = note("customize-import-note");
