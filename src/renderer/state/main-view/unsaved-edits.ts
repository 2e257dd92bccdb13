import { atom } from "jotai";

/** Whether something on a page has been changed and not saved. */
export const hasEditsAtom = atom(false);

/** What the person wanted to do while something was unsaved. */
export const heldLeavingAtom = atom({ isOpen: false, question: "", goOn() {} });

/** Nothing is unsaved any more: whoever wanted to leave meanwhile is led on. */
export const endEditsAtom = atom(null, (get, set) => {
  set(hasEditsAtom, false);
  const held = get(heldLeavingAtom);
  if (!held.isOpen) return;
  set(heldLeavingAtom, { ...held, isOpen: false });
  held.goOn();
});

/** Goes on at once, or as soon as nothing is unsaved: a save under way may see to that, else the person is asked. */
export const leaveEditsAtom = atom(
  null,
  (get, set, goOn: () => void, question: string = "有未保存的修改，确定离开吗？") => {
    if (get(hasEditsAtom)) set(heldLeavingAtom, { isOpen: true, question, goOn });
    else goOn();
  },
);
