import type { ConversationMeta } from "@riziro/shared/messages";
import { atom } from "jotai";

/** All conversations of the selected Core, archived ones too, the newest first. */
export const conversationsAtom = atom<readonly ConversationMeta[]>([]);
/** Conversations that were created and not yet written in. */
export const draftSessionIdsAtom = atom<ReadonlySet<string>>(new Set<string>());
/** What the user has typed and not sent, by conversation. */
export const chatDraftsAtom = atom<ReadonlyMap<string, string>>(new Map<string, string>());
/** Whether the window has its lists and tabs. */
export const sessionRestoreStatusAtom = atom<"loading" | "ready" | "error">("loading");
