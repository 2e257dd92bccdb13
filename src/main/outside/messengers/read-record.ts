/** What platforms send, read without trust. */
import { asText, isRecord, parseJson } from "@riziro/shared";

/** What came as text, when it is a record. */
export function readRecord(text: unknown): Record<string, unknown> | undefined {
  const value = typeof text === "string" ? parseJson(text) : text;
  return isRecord(value) ? value : undefined;
}

/**
 * What a platform has answered. Throws when somebody on the way has answered in its place, such as the sign-in page of a
 * network: that says nothing about the request, which can be made again.
 */
export function answerIn({ status, text }: { status: number; text: string }): Record<string, unknown> {
  const answer = readRecord(text);
  const isForeign = status >= 300 && status < 400;
  if (isForeign || (!answer && text.trim() !== "" && status < 500)) {
    throw new Error(`收到的不是平台的回答，请检查网络是否需要登录 (HTTP ${status})`);
  }
  return answer ?? {};
}

/** The text of a field of what may be no record. Blank when something else stands there. */
export const textIn = (record: unknown, name: string): string => (isRecord(record) ? asText(record[name]) : "");

/** A moment in milliseconds, which some platforms write as text. */
export const timeIn = (record: unknown, name: string): number | undefined =>
  (isRecord(record) && Number(record[name])) || undefined;
