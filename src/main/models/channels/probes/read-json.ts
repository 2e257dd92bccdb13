import { isRecord } from "@riziro/shared";
import { describePage, isPage } from "./answer-text";
import type { ProviderAnswer } from "./provider-line";

export type JsonRecord = Readonly<Record<string, unknown>>;

/** The answer as a record; throws a sentence for the user when something else answers at the address. */
export function readJson({ text }: ProviderAnswer): JsonRecord {
  if (isPage(text)) throw new Error(`${describePage(text)}，请检查服务端点是否完整（多数以 /v1 结尾）`);
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new Error(text.trim() ? "返回的内容不是 JSON，请检查服务端点" : "返回的内容是空的，请检查服务端点");
  }
  return isRecord(value) ? value : {};
}
