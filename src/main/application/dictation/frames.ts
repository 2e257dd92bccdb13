/** The binary frames of the streaming speech service. All numbers are unsigned 32-bit big-endian. */
import { gunzipSync, gzipSync } from "node:zlib";
import { isRecord } from "@riziro/shared";

const [REQUEST, AUDIO, ANSWER, ERROR] = [1, 2, 9, 15];
/** Flags: a sequence number follows the header; this is the last frame; both. */
const [SEQUENCE, LAST, LAST_WITH_SEQUENCE] = [1, 2, 3];
const [JSON_TEXT, GZIP] = [1, 1];
const SHORTEST_FRAME = 8;
/** Far more than anybody says in one session. */
const LONGEST_ANSWER = 16 * 1024 * 1024;

type Heard =
  /** All that the service has understood in this session so far. */
  { kind: "text"; text: string; isFinal: boolean } | { kind: "failure"; message: string };

function frameOf(type: number, flags: number, form: number, payload: Uint8Array): Buffer {
  const frame = Buffer.alloc(8 + payload.length);
  frame.set([0x11, (type << 4) | flags, form, 0]);
  frame.writeUInt32BE(payload.length, 4);
  frame.set(payload, 8);
  return frame;
}

export const requestFrame = (request: object): Buffer =>
  frameOf(REQUEST, 0, (JSON_TEXT << 4) | GZIP, gzipSync(JSON.stringify(request)));

export const audioFrame = (sound: Uint8Array): Buffer => frameOf(AUDIO, 0, 0, sound);

/** Nothing follows: the service may answer for good. */
export const endFrame = (): Buffer => frameOf(AUDIO, LAST, 0, new Uint8Array());

/** What a frame of the service says; undefined for one that says nothing to us. Throws when it is broken. */
export function readFrame(bytes: Uint8Array): Heard | undefined {
  const frame = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (frame.length < SHORTEST_FRAME) return undefined;
  const [type, flags] = [frame[1]! >> 4, frame[1]! & 15];
  const [serialisation, compression] = [frame[2]! >> 4, frame[2]! & 15];
  const hasSequence = flags === SEQUENCE || flags === LAST_WITH_SEQUENCE;
  const start = (frame[0]! & 15) * 4 + (hasSequence ? 4 : 0);

  if (type === ERROR) {
    if (frame.length < start + 8) return undefined;
    const end = start + 8 + frame.readUInt32BE(start + 4);
    const said = frame.subarray(start + 8, end);
    const message = (compression === GZIP ? unpacked(said) : said).toString("utf8");
    return { kind: "failure", message: `豆包 ASR 错误 ${frame.readUInt32BE(start)}: ${message}` };
  }
  if (type !== ANSWER || frame.length < start + 4) return undefined;
  const payload = frame.subarray(start + 4, start + 4 + frame.readUInt32BE(start));
  if (serialisation !== JSON_TEXT || payload.length === 0) return undefined;
  const answer: unknown = JSON.parse((compression === GZIP ? unpacked(payload) : payload).toString("utf8"));
  return readAnswer(answer, flags === LAST || flags === LAST_WITH_SEQUENCE);
}

const unpacked = (packed: Uint8Array) => gunzipSync(packed, { maxOutputLength: LONGEST_ANSWER });

function readAnswer(answer: unknown, isLast: boolean): Heard | undefined {
  if (!isRecord(answer)) return undefined;
  const given = answer.result;
  const results = (Array.isArray(given) ? given : [given]).filter(isRecord);
  const isDefinite = (result: Record<string, unknown>) => result.definite === true;
  if (typeof answer.text === "string" && answer.text) {
    return { kind: "text", text: answer.text, isFinal: isLast || results.some(isDefinite) };
  }
  if (results.length === 0) {
    const message = [answer.message, answer.error].find((said) => typeof said === "string" && said !== "");
    return message === undefined ? undefined : { kind: "failure", message: message as string };
  }
  // With full results the last one that has words holds all of them.
  const current = results.findLast(({ text }) => typeof text === "string" && text !== "");
  return current && { kind: "text", text: current.text as string, isFinal: isLast || isDefinite(current) };
}
