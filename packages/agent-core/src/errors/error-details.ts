import { isRecord } from "@riziro/shared";

interface ErrorDetails {
  detailedMessage: string;
  originalError: string;
}

/** Reads a failed assistant message or result, of any runtime. */
export function extractErrorDetails(failed: object): ErrorDetails {
  const { error, errorMessage, message, content, errors } = failed as Record<string, unknown>;
  const originalError =
    firstWordsIn(error) ||
    firstWordsIn(errorMessage) ||
    firstWordsIn(isRecord(message) ? message["content"] : content) ||
    firstWordsIn(errors);
  return { detailedMessage: providerWordsOf(originalError) || "Agent 执行失败", originalError };
}

function firstWordsIn(value: unknown): string {
  if (typeof value === "string") return value.trim();
  if (Array.isArray(value)) return value.map(firstWordsIn).filter(Boolean).join("\n");
  return isRecord(value) ? firstWordsIn(value["text"] ?? value["message"] ?? value["error"]) : "";
}

/** The message inside a text of the form `API Error: 400 {"error": …}`; any other text as it is. */
export function providerWordsOf(raw: string): string {
  const [, body] = /^(?:.*API Error:)?\s*(?:\d{3}:?)?\s*(\{[^]*\})/.exec(raw) ?? [];
  if (!body) return raw;
  try {
    const refusal = JSON.parse(body) as Record<string, unknown>;
    return firstWordsIn(refusal["error"]) || firstWordsIn(refusal) || (Object.keys(refusal).length > 0 ? body : "");
  } catch {
    return raw;
  }
}
