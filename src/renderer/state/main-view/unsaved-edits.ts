import { atom } from "jotai";

/** What would be lost if the person went on now. */
export interface UnsavedEdits {
  /** False when it could not be saved; whoever owns the edits says why. */
  save(): Promise<boolean>;
  discard(): void;
}

/** Set while something on a page has been changed and not saved. */
export const unsavedEditsAtom = atom<UnsavedEdits | null>(null);

/** What the person wanted to do when the question came up. */
export const heldLeavingAtom = atom({ isOpen: false, question: "", goOn() {} });

/** Goes on at once, or after the person has said what becomes of their edits. */
export const leaveEditsAtom = atom(
  null,
  (get, set, goOn: () => void, question: string = "有未保存的修改，确定离开吗？") => {
    if (get(unsavedEditsAtom)) set(heldLeavingAtom, { isOpen: true, question, goOn });
    else goOn();
  },
);
