/** Logs of earlier versions hold lines with long texts in them. These texts move out; every other byte stays as it is. */
import { setImmediate as nextTurn } from "node:timers/promises";
import { collectBlobRefs, type BlobRef, type SDKMessage } from "@riziro/shared/agent-messages";
import { STORED_LINE_MAX_BYTES, type PayloadCodec } from "../blobs";
import { linesIn, readWholeLines } from "../files/line-batches";

export interface CompactedLines {
  lines: number;
  charsBefore: number;
  charsAfter: number;
  /** Of the lines that were rewritten. */
  refs: BlobRef[];
}

/** Passes the whole new log to `write`, piece by piece. The codec decides whether the texts are stored. */
export async function compactLog(
  path: string,
  sessionId: string,
  codec: PayloadCodec<SDKMessage>,
  write: (piece: Uint8Array) => Promise<unknown> = async () => {},
): Promise<CompactedLines> {
  const found: CompactedLines = { lines: 0, charsBefore: 0, charsAfter: 0, refs: [] };
  for (const batch of readWholeLines(path)) {
    let written = 0;
    for (const { bytes, start } of linesIn(batch.bytes, batch.start)) {
      if (bytes.length <= STORED_LINE_MAX_BYTES) continue;
      await nextTurn();
      const line = bytes.toString();
      const shorter = shortened(codec, sessionId, line);
      if (shorter === line) continue;
      found.lines++;
      found.charsBefore += line.length;
      found.charsAfter += shorter.length;
      found.refs.push(...collectBlobRefs(JSON.parse(shorter) as SDKMessage));
      const place = start - batch.start;
      await write(batch.bytes.subarray(written, place));
      await write(Buffer.from(shorter));
      written = place + bytes.length;
    }
    await write(batch.bytes.subarray(written));
    await nextTurn();
  }
  return found;
}

/** What is no message of ours, or damaged, stays. */
function shortened(codec: PayloadCodec<SDKMessage>, id: string, line: string): string {
  try {
    return codec.externalizeLine({ kind: "agent", id }, line);
  } catch {
    return line;
  }
}
