/**
 * What previews have read, by file and by what was asked: a tab that is shown again has it at once. Each answer counts
 * for one revision of its file.
 */
import type { PreviewViewProps } from "../preview-view";

interface Entry {
  revision: string;
  value: unknown;
}

const CAPACITY = 40;
const entries = new Map<string, Entry>();

export const cacheKeyOf = (question: string, { filePath, access }: Pick<PreviewViewProps, "filePath" | "access">) =>
  JSON.stringify([question, filePath, access.sessionId, access.candidateBasePaths]);

/** The newest answer, whatever revision it was for. */
export function keptContent(key: string): Entry | undefined {
  const entry = entries.get(key);
  if (entry) {
    entries.delete(key);
    entries.set(key, entry);
  }
  return entry;
}

export function keepContent(key: string, entry: Entry): void {
  entries.delete(key);
  entries.set(key, entry);
  if (entries.size > CAPACITY) entries.delete(entries.keys().next().value!);
}
