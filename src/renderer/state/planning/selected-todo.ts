import { atom } from "jotai";
import { activeMainViewAtom } from "../main-view/main-view";

/** The todo whose details are open. */
export const selectedTodoIdAtom = atom<string | null>(null);

/** For who speaks of a todo elsewhere, a reminder for example. */
export const showTodoAtom = atom(null, (_, set, todoId: string) => {
  set(selectedTodoIdAtom, todoId);
  set(activeMainViewAtom, "planning-todos");
});
