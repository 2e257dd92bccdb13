import { atom } from "jotai";

export interface ShownTaskOutput {
  sessionId: string;
  taskId: string;
  title?: string | undefined;
}

/** The background task whose output is open. The timeline asks for one as well as the strip above the composer. */
export const shownTaskOutputAtom = atom<ShownTaskOutput | null>(null);
