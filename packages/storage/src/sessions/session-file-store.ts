/** A fork takes a copy of its source's messages along. */
import { isDeepStrictEqual } from "node:util";
import { BLOB_REFS_KEY, collectBlobRefs, type BlobRef, type SDKMessage } from "@riziro/shared/agent-messages";
import { createAgentPayloadCodec, createBlobStore, textOfRef, type PayloadCodec } from "../blobs";
import { createLineLog } from "../files";
import type { SessionStorePaths } from "../root";
import { messagePathIn, type MessagePath } from "./session-files";
import { readStoredMessage } from "./stored-message";

export interface SessionFileStore {
  /** Puts a copy of one session's messages in the place of the other's, and tells how many there are. */
  copy(fromSessionId: string, toSessionId: string, options?: SessionCopyOptions): Promise<number>;
}

export interface SessionFileStoreOptions {
  /**
   * Whoever brings a codec must bring prepareCopy too, or the first message with references ends
   * the copy with an error.
   */
  payloadCodec?: PayloadCodec<SDKMessage>;
  messagePath?: MessagePath;
  /** Makes long texts of one session available to the other. Needed when the two may keep them in different places. */
  prepareCopy?(fromSessionId: string, toSessionId: string, refs: readonly BlobRef[]): Promise<void> | void;
  /**
   * Used only when the options of the single copy name no serializeMessage of their own.
   */
  serializeMessage?(toSessionId: string, message: SDKMessage): string;
}

export interface SessionCopyOptions {
  /** The last message to copy. */
  upToMessageUuid?: string;
  transformMessage?(message: SDKMessage): SDKMessage;
  serializeMessage?(message: SDKMessage): string;
  /**
   * Hears 1, 2, 3 and so on, each time after the writer has taken a line and asks for the next.
   * Skipped lines do not count.
   */
  onProgress?(count: number): void;
}

export function createSessionFileStore(
  paths: SessionStorePaths,
  options: SessionFileStoreOptions = {},
): SessionFileStore {
  const { messagePath = messagePathIn(paths) } = options;
  const codec = options.payloadCodec ?? createAgentPayloadCodec(createBlobStore(() => paths.blobsDir));

  async function copy(fromId: string, toId: string, copyOptions: SessionCopyOptions = {}): Promise<number> {
    const { upToMessageUuid, onProgress } = copyOptions;
    const copyLine = lineCopier(fromId, toId, copyOptions);
    let count = 0;

    // Reads the source while the target is being written, so a long log need not be in memory as a
    // whole. An error thrown in here ends the writing.
    async function* copiedLines(): AsyncGenerator<string> {
      for await (const lines of createLineLog(messagePath(fromId)).readAll()) {
        for (const line of lines) {
          const { message, isLegacy, issues } = readStoredMessage(codec, fromId, line);
          if (!message) {
            console.warn(`[session-store] 复制会话时跳过无法读取的消息行: ${fromId}`);
            continue;
          }
          if (issues.length > 0) throw new Error("INVALID_COPY_REFS");
          // Without the first condition, a message that has no uuid would equal the missing option
          // and end a full copy early.
          const isLast = upToMessageUuid !== undefined && message.uuid === upToMessageUuid;
          yield await copyLine(line, message, isLegacy);
          count++;
          onProgress?.(count);
          if (isLast) return;
        }
      }
      // Reached only when the log has ended without the wanted message. The caller asked for a
      // part and must not get the whole instead.
      if (upToMessageUuid !== undefined) throw new Error("COPY_MESSAGE_NOT_FOUND");
    }

    // The count is final only when the generator has been read to its end, hence the wait before
    // it is returned.
    await createLineLog(messagePath(toId)).replace(copiedLines());
    return count;
  }

  function lineCopier(fromId: string, toId: string, { transformMessage, serializeMessage }: SessionCopyOptions) {
    const target = { kind: "agent", id: toId } as const;
    const { serializeMessage: serializeFor } = options;
    const serialize = serializeMessage ?? (serializeFor && ((message: SDKMessage) => serializeFor(toId, message)));

    return async (line: string, message: SDKMessage, isLegacy: boolean): Promise<string> => {
      if (isLegacy && line.includes(BLOB_REFS_KEY)) throw new Error("LEGACY_COPY_REFS_REQUIRE_MIGRATION");
      const refs = collectBlobRefs(message);
      // Comes before the line is handed on, so that no copied line is written ahead of the texts
      // it refers to.
      if (refs.length > 0) await takeTextsAlong(fromId, toId, message, refs);
      // With nothing to change, a legacy line goes over as it is; any other is externalized anew
      // under the target's id.
      if (!transformMessage && !serialize) return isLegacy ? line : codec.externalizeLine(target, line);

      // Noted before the transformation, which may change the message in place and would otherwise
      // be compared with itself.
      const cutTexts = refs.map((ref) => ({ ref, text: textOfRef(message, ref)?.value }));
      const changed = transformMessage?.(message) ?? message;
      const text = serialize?.(changed) ?? JSON.stringify(changed);
      // Checks the text that will be stored, not the object: a serializer may drop or alter what
      // the object still has.
      const copied = codec.parseStored(target, text);
      if (!copied.ok || copied.issues.length > 0) throw new Error("INVALID_COPY_PAYLOAD");
      if (!keepsTexts(copied.message, cutTexts)) throw new Error("COPY_REF_CONTENT_CHANGED");
      return codec.externalizeLine(target, text);
    };
  }

  async function takeTextsAlong(fromId: string, toId: string, message: SDKMessage, refs: BlobRef[]): Promise<void> {
    if (options.prepareCopy) return options.prepareCopy(fromId, toId, refs);
    if (options.payloadCodec) throw new Error("COPY_SOURCE_MANIFEST_REQUIRED");
    // Without prepareCopy both sessions use one blob folder, so nothing has to be moved. Hydrating
    // only proves that the texts can be read; its message is not used.
    const { issues } = await codec.hydrate({ kind: "agent", id: fromId }, message);
    if (issues.length > 0) throw new Error("CORRUPT_COPY_BLOB");
  }

  return { copy };
}

interface CutText {
  ref: BlobRef;
  /** What the message holds of it. */
  text: string | undefined;
}

/** Whoever changed the beginning of a text, or forgot its reference, would lose or falsify the rest of it. */
function keepsTexts(message: SDKMessage, cutTexts: readonly CutText[]): boolean {
  const refs = new Map(collectBlobRefs(message).map((ref) => [ref.path, ref]));
  const areKept = cutTexts.every(({ ref, text }) => {
    const kept = refs.get(ref.path);
    const place = textOfRef(message, ref);
    // A reference that stays must be unchanged and have the same text beside it. One that is gone
    // is accepted only if its place in the message is gone as well.
    return kept ? isDeepStrictEqual(kept, ref) && place?.value === text : !place;
  });
  // No reference may be new: if the source had p1 and p2 and the copy has p1 and p3, one is known
  // but two are there, and the copy is refused.
  return areKept && cutTexts.filter(({ ref }) => refs.has(ref.path)).length === refs.size;
}
