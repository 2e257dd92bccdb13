import type { ConversationMeta } from "@riziro/shared/messages";
import { atom } from "jotai";

/** All conversations of the selected Core, archived ones too, in the host's order. */
export const conversationsAtom = atom<readonly ConversationMeta[]>([]);

/** Whether the window has its lists and its tabs. An error says that the first reading failed. */
export const sessionRestoreStatusAtom = atom<"loading" | "ready" | "error">("loading");
/** Raise it to read the lists anew. */
export const sessionRefreshTriggerAtom = atom(0);

/** What the user has typed and not sent, by conversation. */
export const chatDraftsAtom = atom<ReadonlyMap<string, string>>(new Map<string, string>());
