import { atom } from "jotai";

/** The dialog in which a package of another computer is looked at and taken in. */
export const migrationImportOpenAtom = atom(false);
