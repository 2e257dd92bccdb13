import { atom } from "jotai";
import { activeMainViewAtom } from "../../state";

/** The file with which the page of the user's memory opens, once. */
export const requestedMemoryFileAtom = atom<string | null>(null);

export const openMemoryFilesAtom = atom(null, (_, set, path: string | null = null) => {
  set(requestedMemoryFileAtom, path);
  set(activeMainViewAtom, "user-profile-files");
});
