/** Pieces of replies come by the hundred each second. Those that arrive within one frame are drawn together. */
import type { ChatStreamDelta } from "@riziro/shared/messages";
import type { Store } from "../../../state";
import { chatStates } from "./chat-state";

const FRAME_MS = 16;

interface Waiting {
  runId: string;
  content: string;
  reasoning: string;
  timer: number;
}

const waiting = new Map<string, Waiting>();

export function addPiece(store: Store, field: "content" | "reasoning", piece: ChatStreamDelta): void {
  const { conversationId, runId, delta } = piece;
  const state = chatStates.get(conversationId);
  const reply = state && store.get(state.reply);
  // Who comes to show a conversation in the middle of a reply gets all that was before from the host.
  if (reply?.runId !== runId) return;
  let pieces = waiting.get(conversationId);
  if (!pieces) {
    const timer = window.setTimeout(() => showWaitingPieces(store, conversationId), FRAME_MS);
    waiting.set(conversationId, (pieces = { runId, content: "", reasoning: "", timer }));
  }
  pieces[field] += delta;
  // Somebody waits for the first word.
  if (!reply[field]) showWaitingPieces(store, conversationId);
}

export function showWaitingPieces(store: Store, conversationId: string): void {
  const pieces = dropWaitingPieces(conversationId);
  const state = chatStates.get(conversationId);
  if (!pieces || !state) return;
  store.set(state.reply, (reply) =>
    reply?.runId === pieces.runId
      ? { ...reply, content: reply.content + pieces.content, reasoning: reply.reasoning + pieces.reasoning }
      : reply,
  );
}

export function dropWaitingPieces(conversationId: string): Waiting | undefined {
  const pieces = waiting.get(conversationId);
  clearTimeout(pieces?.timer);
  waiting.delete(conversationId);
  return pieces;
}
