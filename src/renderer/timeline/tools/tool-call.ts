import { isRecord } from "@riziro/shared";
import type { ShownAttachment } from "../../attachments";

/** One use of a tool, in Chat or by an agent. All of it comes from a model or a program, and may have any form. */
export interface ToolCall {
  id: string;
  toolName: string;
  input: unknown;
  isDone: boolean;
  isError: boolean;
  result?: string;
  /** What the runtime has stored beside the result's text. */
  details?: unknown;
  /** Pictures that the tool has left in files. */
  images?: readonly ShownAttachment[];
  /** Pictures that stand in the result itself, as `data:` addresses. */
  inlineImages?: readonly string[];
}

/** The first of these fields that holds a text; the runtimes do not agree on names. */
export function textField(record: unknown, ...names: string[]): string {
  if (!isRecord(record)) return "";
  return names.map((name) => record[name]).find((value) => typeof value === "string") ?? "";
}

/** The records in a field that holds a list. */
export function recordsField(record: unknown, name: string): Record<string, unknown>[] {
  const list = isRecord(record) ? record[name] : undefined;
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

export const pathOf = (input: unknown) => textField(input, "file_path", "filePath", "notebook_path", "path");

/** The line of the file at which a call says that it begins. */
export function startLineOf(input: unknown): number | undefined {
  if (!isRecord(input)) return undefined;
  const given = input.offset ?? input.start_line ?? input.startLine ?? input.line_number ?? input.lineNumber;
  const line = typeof given === "number" || typeof given === "string" ? Number(given) : NaN;
  return Number.isFinite(line) ? Math.max(1, Math.floor(line)) : undefined;
}
