/*
 * Turns one line of a log back into a message and checks the references it carries to texts kept
 * in blobs. parseStoredLine rejects what is no JSON or no message, then has validateBlobRefs check
 * the list of references. Bad input comes back as issues, not as exceptions. No blob is read here;
 * the codec adds the BLOB codes when it hydrates.
 */
import { BLOB_REFS_KEY, isBlobRef, type BlobRef } from "@riziro/shared/agent-messages";
import { createDisjointPaths, parsePayloadPath, resolveStringAtPath } from "./payload-path";

/** What is wrong with a stored message, and where. */
export interface PayloadIssue {
  /**
   * Empty when the whole line is at fault; a malformed reference is named by its position in the
   * list, any other by its own path.
   */
  path: string;
  code:
    | "INVALID_JSON"
    | "INVALID_MESSAGE"
    | "INVALID_REFS"
    | "INVALID_REF"
    | "OVERLAPPING_REF"
    | "INVALID_TARGET"
    | "BLOB_MISSING"
    | "BLOB_IO_ERROR"
    | "BLOB_CORRUPT";
}

/** On a message whose texts were put back: the paths of those that could not be. Never stored. */
export const UNRESOLVED_KEY = "_unresolvedBlobs";

export type StoredLine<Message> =
  /** The message can be used also when some of its references cannot. */
  { ok: true; message: Message; issues: PayloadIssue[] } | { ok: false; message?: undefined; issues: PayloadIssue[] };

export function parseStoredLine<Message extends object>(
  line: string,
  isMessage: (value: object) => value is Message,
): StoredLine<Message> {
  let value: unknown;
  try {
    value = JSON.parse(line);
  } catch {
    return { ok: false, issues: [{ path: "", code: "INVALID_JSON" }] };
  }
  if (!isPlainObject(value) || !isMessage(value)) return { ok: false, issues: [{ path: "", code: "INVALID_MESSAGE" }] };
  const checked = validateBlobRefs(value);
  // Targets are looked up only when the list itself has no fault, so INVALID_TARGET never stands
  // beside INVALID_REF here.
  return { ok: true, message: value, issues: checked.ok ? missingTargets(value, checked.refs) : checked.issues };
}

type CheckedRefs = { ok: true; refs: BlobRef[] } | { ok: false; issues: PayloadIssue[] };

/**
 * All or nothing: one bad entry withholds the good ones too, and hydrate then returns the message
 * with its texts still cut.
 */
export function validateBlobRefs(message: unknown): CheckedRefs {
  if (!isPlainObject(message)) return { ok: false, issues: [{ path: "", code: "INVALID_MESSAGE" }] };
  if (!Object.hasOwn(message, BLOB_REFS_KEY)) return { ok: true, refs: [] };
  const entries = (message as { [BLOB_REFS_KEY]?: unknown })[BLOB_REFS_KEY];
  if (!Array.isArray(entries)) return { ok: false, issues: [{ path: BLOB_REFS_KEY, code: "INVALID_REFS" }] };

  const refs: BlobRef[] = [];
  // Once "content" is taken, "content[0].text" is refused, and the other way round; the earlier
  // entry wins.
  const paths = createDisjointPaths();
  const issues: PayloadIssue[] = [];
  for (const [index, entry] of entries.entries()) {
    const path = isBlobRef(entry) ? parsePayloadPath(entry.path) : undefined;
    // A reference into these two keys would let hydrate overwrite the bookkeeping itself.
    if (!path || path[0] === BLOB_REFS_KEY || path[0] === UNRESOLVED_KEY) {
      issues.push({ path: `${BLOB_REFS_KEY}[${index}]`, code: "INVALID_REF" });
    } else if (paths.add(path)) {
      refs.push(entry);
    } else {
      issues.push({ path: entry.path, code: "OVERLAPPING_REF" });
    }
  }
  return issues.length > 0 ? { ok: false, issues } : { ok: true, refs };
}

/** The text in the message that a reference is about, as far as the message holds it. */
export function textOfRef(message: object, { path }: BlobRef) {
  // An unusable path becomes an empty one, which resolves to undefined.
  return resolveStringAtPath(message, parsePayloadPath(path) ?? []);
}

function missingTargets(message: object, refs: BlobRef[]): PayloadIssue[] {
  return refs.filter((ref) => !textOfRef(message, ref)).map(({ path }) => ({ path, code: "INVALID_TARGET" }));
}

function isPlainObject(value: unknown): value is object {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
