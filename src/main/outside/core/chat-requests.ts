/**
 * A Core keeps what it has been asked in a chat: who has lost its answer asks what became of the question, and sends nothing
 * twice. So a page must know for certain whether a question was refused or is only unheard of.
 */
import { isRecord } from "@riziro/shared";
import { REFUSES_CHAT } from "@riziro/shared/core";
import type { RequestName } from "@riziro/shared/messages";
import { CoreClientError } from "./connection";

/** What a Core says is believed only of the very question it was asked about. */
export function assertAboutRequest(name: RequestName, [request]: readonly unknown[], answer: unknown): void {
  const isReceipt = name === "chat:submit-request";
  if (!isReceipt && name !== "chat:request-status") return;
  const { conversationId, runId } = request as Record<string, unknown>;
  const isAbout =
    isRecord(answer) &&
    answer.version === 1 &&
    answer.runId === runId &&
    answer.conversationId === conversationId &&
    (!isReceipt || answer.accepted === true);
  if (!isAbout) throw new Error(isReceipt ? "Core Chat受理回执无效；请查询原请求状态" : "Core Chat状态响应无效");
}

/** The Core has not taken the question on. After any other failure nobody knows, and it is asked what became of it. */
export const isRefusal = (error: unknown): boolean => error instanceof CoreClientError && error.code === REFUSES_CHAT;
