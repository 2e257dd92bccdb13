import type { ChatToolActivity, ConversationMessage } from "@riziro/shared/messages";
import { atom, useAtomValue, type Atom } from "jotai";
import { useMemo } from "react";

/** The reply that is being written, or has just been and is not yet among the messages. */
export interface LiveReply {
  runId: string;
  streaming: boolean;
  content: string;
  reasoning: string;
  model?: string;
  toolActivities: readonly ChatToolActivity[];
  startedAt: number;
  /** The model's service wants to be left alone until then. */
  resumesAt?: number;
}

export type LiveReplyAtom = Atom<LiveReply | null | undefined>;

export const noReplyAtom: LiveReplyAtom = atom(null);

/** Changes when a reply comes and goes, not with each of its pieces. */
export function useHasLiveReply(replyAtom: LiveReplyAtom): boolean {
  return useAtomValue(useMemo(() => atom((get) => get(replyAtom) != null), [replyAtom]));
}

export function messageOfReply({ runId, startedAt, toolActivities, ...reply }: LiveReply): ConversationMessage {
  const { content, reasoning, model } = reply;
  const written = { content, reasoning, model, toolActivities: [...toolActivities] };
  return { id: `live:${runId}`, parentId: null, role: "assistant", createdAt: startedAt, ...written };
}
