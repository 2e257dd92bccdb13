import { atom } from "jotai";

/** The conversation whose tree is open, and the question at which the user has opened it. */
export const openedTreeAtom = atom<{ conversationId: string; messageId?: string } | null>(null);
