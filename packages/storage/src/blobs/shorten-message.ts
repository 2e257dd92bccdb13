import { BLOB_REFS_KEY, collectBlobRefs, type BlobRef } from "@riziro/shared/agent-messages";
import { MAX_DEPTH, parsePayloadPath, resolveStringAtPath, type TextPlace } from "./payload-path";
import { textOfRef, UNRESOLVED_KEY } from "./stored-line";
import { hashOfText, isLosslessText } from "./text-hash";

interface ShortenedMessage {
  line: string;
  /** The whole texts that the line now refers to. */
  movedTexts: string[];
}

/** Texts up to this length stay where they are. */
const SHORT_TEXT = 512;
/** What a message keeps of its long texts: first this much of each, and when that is still too long, this little. */
const KEPT_LENGTHS = [2000, 200];
const LONGEST_KEPT = Math.max(...KEPT_LENGTHS);
const BYTES_OF_EMPTY_LIST = jsonBytes({ [BLOB_REFS_KEY]: [] }) - 1;

export function renderMessage(message: object, refs: readonly BlobRef[]): string {
  return JSON.stringify({
    ...message,
    [BLOB_REFS_KEY]: refs.length > 0 ? refs : undefined,
    [UNRESOLVED_KEY]: undefined,
  });
}

/**
 * The references that are still needed. A text that was put back, and maybe changed since, stands for itself: its
 * reference would bring the old text back.
 */
export function refsOfCutTexts(message: object): BlobRef[] {
  return collectBlobRefs(message).filter((ref) => {
    const length = textOfRef(message, ref)?.value.length ?? 0;
    return length < ref.chars && length <= LONGEST_KEPT;
  });
}

/**
 * Fits a message into so many bytes by keeping only the beginning of its longest texts. Changes the message that it is
 * given. Undefined when there is too little in it that can be cut.
 */
export function shortenMessage(
  message: object,
  refs: readonly BlobRef[],
  maxBytes: number,
): ShortenedMessage | undefined {
  const refByPath = new Map(refs.map((ref) => [ref.path, ref]));
  const movedTexts: string[] = [];
  const longTexts = findLongTexts(message);
  // Counted along instead of rendered anew for every text: a message can hold thousands.
  let size = Buffer.byteLength(renderMessage(message, refs));

  for (const keptLength of KEPT_LENGTHS) {
    for (const { path, parent, key } of longTexts) {
      if (size <= maxBytes) return { line: renderMessage(message, [...refByPath.values()]), movedTexts };
      const text = parent[key] as string;
      if (text.length <= keptLength) continue;
      if (!refByPath.has(path)) {
        const ref = { path, hash: hashOfText(text), bytes: Buffer.byteLength(text), chars: text.length };
        size += jsonBytes(ref) + (refByPath.size === 0 ? BYTES_OF_EMPTY_LIST : 1);
        refByPath.set(path, ref);
        movedTexts.push(text);
      }
      parent[key] = beginningOf(text, keptLength);
      size -= jsonBytes(text) - jsonBytes(parent[key]);
    }
  }
  return size <= maxBytes ? { line: renderMessage(message, [...refByPath.values()]), movedTexts } : undefined;
}

/** Longest first. What a path cannot name, or a file cannot hold, is passed over. */
function findLongTexts(message: object): (TextPlace & { path: string })[] {
  const found: (TextPlace & { path: string })[] = [];

  function visit(parent: Record<string, unknown>, parentPath: string, depth: number): void {
    for (const [key, value] of Object.entries(parent)) {
      if (depth === 1 && (key === BLOB_REFS_KEY || key === UNRESOLVED_KEY)) continue;
      const path = Array.isArray(parent) ? `${parentPath}[${key}]` : parentPath ? `${parentPath}.${key}` : key;
      if (typeof value === "object" && value !== null && depth < MAX_DEPTH) {
        visit(value as Record<string, unknown>, path, depth + 1);
      } else if (typeof value === "string" && value.length > SHORT_TEXT && isLosslessText(value)) {
        const place = resolveStringAtPath(message, parsePayloadPath(path) ?? []);
        if (place?.parent === parent && place.key === key) found.push({ ...place, path });
      }
    }
  }

  visit(message as Record<string, unknown>, "", 1);
  return found.sort((one, other) => other.value.length - one.value.length);
}

function beginningOf(text: string, length: number): string {
  const endsInHalf = /[\ud800-\udbff]/.test(text.charAt(length - 1));
  return text.slice(0, endsInHalf ? length - 1 : length);
}

function jsonBytes(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value));
}
