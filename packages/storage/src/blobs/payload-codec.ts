/**
 * Messages as lines of a log. A message that is too long for its line keeps the beginning of its longest texts and a
 * reference to each; the whole texts go into blobs.
 */
import { collectBlobRefs, type BlobRef, type SDKMessage } from "@riziro/shared/agent-messages";
import type { ConversationMessage } from "@riziro/shared/conversations";
import { readBlob, writeBlob, type StoredBlob } from "./blob-store";
import { refsOfCutTexts, renderMessage, shortenMessage } from "./shorten-message";
import {
  parseStoredLine,
  textOfRef,
  UNRESOLVED_KEY,
  validateBlobRefs,
  type PayloadIssue,
  type StoredLine,
} from "./stored-line";
import { hashOfText, isLosslessText } from "./text-hash";

/** Whose message it is. */
export interface PayloadContext {
  kind: "agent" | "chat";
  id: string;
}

interface BlobStore {
  write(context: PayloadContext, text: string): StoredBlob;
  read(context: PayloadContext, ref: BlobRef): Promise<string | undefined>;
}

export interface PayloadCodec<Message extends object> {
  parseStored(context: PayloadContext, line: string): StoredLine<Message>;
  /** The line as it is stored. Throws when it is no message; one that cannot be shortened is stored whole. */
  externalizeLine(context: PayloadContext, line: string): string;
  serialize(context: PayloadContext, message: Message): string;
  /** A copy of the message with its whole texts. A text that cannot be read stays cut and is told. */
  hydrate(context: PayloadContext, message: Message): Promise<{ message: Message; issues: PayloadIssue[] }>;
}

interface LineBudget {
  /** How many bytes a line may have. */
  maxLength?: number;
}

interface PayloadCodecOptions<Message extends object> extends LineBudget {
  isMessage(value: object): value is Message;
}

/** A page of sixty such lines still reaches a window at once, and no reply that a person reads is cut. */
export const STORED_LINE_MAX_BYTES = 128 * 1024;

export function createPayloadCodec<Message extends object>(
  blobStore: BlobStore,
  { isMessage, maxLength = STORED_LINE_MAX_BYTES }: PayloadCodecOptions<Message>,
): PayloadCodec<Message> {
  if (!Number.isSafeInteger(maxLength) || maxLength < 1) throw new Error("INVALID_PAYLOAD_BUDGET");

  function externalizeLine(context: PayloadContext, given: string): string {
    if (!isLosslessText(given)) throw new Error("NON_LOSSLESS_UTF8");
    const { message, issues } = parseStoredLine(given, isMessage);
    if (!message || issues.length > 0) throw new Error(`INVALID_PAYLOAD: ${issues.map(({ code }) => code).join(",")}`);

    const lineEnd = /\r?\n$/.exec(given)?.[0] ?? "";
    const refs = refsOfCutTexts(message);
    const line = isAsStored(message, refs) ? given : renderMessage(message, refs) + lineEnd;
    if (Buffer.byteLength(line) <= maxLength) return line;

    const shortened = shortenMessage(message, refs, maxLength - lineEnd.length);
    if (!shortened) return line;
    try {
      for (const text of shortened.movedTexts) {
        const { hash, bytes } = blobStore.write(context, text);
        if (hash !== hashOfText(text) || bytes !== Buffer.byteLength(text)) throw new Error("BLOB_WRITE_INTEGRITY");
      }
      return shortened.line + lineEnd;
    } catch (error) {
      console.warn("[session-store] 长文本无法单独保存，随消息整条保存：", error);
      return line; // The log may take what the blobs refuse.
    }
  }

  return {
    parseStored: (_context, line) => parseStoredLine(line, isMessage),
    externalizeLine,
    serialize: (context, message) => externalizeLine(context, JSON.stringify(message)),

    async hydrate(context, message) {
      const checked = validateBlobRefs(message);
      if (!checked.ok) return { message, issues: checked.issues };
      if (checked.refs.length === 0) return { message, issues: [] };

      const copy: Message & { [UNRESOLVED_KEY]?: string[] } = structuredClone(message);
      const issues: PayloadIssue[] = [];
      const reads = new Map<string, Promise<string | undefined>>();
      for (const ref of checked.refs) {
        const place = textOfRef(copy, ref);
        if (!place) {
          issues.push({ path: ref.path, code: "INVALID_TARGET" });
          continue;
        }
        const read = reads.get(ref.hash) ?? blobStore.read(context, ref);
        reads.set(ref.hash, read);
        const fault = await faultOf(read, ref);
        if (fault) issues.push({ path: ref.path, code: fault });
        else place.parent[place.key] = await read;
      }
      if (issues.length > 0) copy[UNRESOLVED_KEY] = issues.map(({ path }) => path);
      else delete copy[UNRESOLVED_KEY];
      return { message: copy, issues };
    },
  };
}

/** Blobs under the root that belongs to the message's owner. */
export function createBlobStore(blobRootOf: (context: PayloadContext) => string): BlobStore {
  return {
    write: (context, text) => writeBlob(blobRootOf(context), text),
    read: (context, { hash }) => readBlob(blobRootOf(context), hash),
  };
}

export function createAgentPayloadCodec(blobStore: BlobStore, options: LineBudget = {}): PayloadCodec<SDKMessage> {
  return createPayloadCodec(blobStore, { ...options, isMessage: isAgentMessage });
}

export function createChatPayloadCodec(
  blobStore: BlobStore,
  options: LineBudget = {},
): PayloadCodec<ConversationMessage> {
  return createPayloadCodec(blobStore, { ...options, isMessage: isChatMessage });
}

/** Types that this version does not know are messages all the same: a newer runtime may have written them. */
function isAgentMessage(value: object): value is SDKMessage {
  return "type" in value && typeof value.type === "string" && value.type !== "";
}

function isChatMessage(value: object): value is ConversationMessage {
  const { id, role, content, parentId, createdAt } = value as Partial<Record<keyof ConversationMessage, unknown>>;
  return (
    typeof id === "string" &&
    (role === "user" || role === "assistant" || role === "system") &&
    typeof content === "string" &&
    (parentId === null || typeof parentId === "string") &&
    Number.isFinite(createdAt)
  );
}

function isAsStored(message: object, refs: readonly BlobRef[]): boolean {
  return collectBlobRefs(message).length === refs.length && !(UNRESOLVED_KEY in message);
}

async function faultOf(read: Promise<string | undefined>, ref: BlobRef): Promise<PayloadIssue["code"] | undefined> {
  try {
    const text = await read;
    if (text === undefined) return "BLOB_MISSING";
    const isSame = text.length === ref.chars && Buffer.byteLength(text) === ref.bytes && hashOfText(text) === ref.hash;
    return isSame ? undefined : "BLOB_CORRUPT";
  } catch {
    return "BLOB_IO_ERROR";
  }
}
