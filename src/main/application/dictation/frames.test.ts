/*
 * Pins the byte layout of the frames in both directions. What the builders make is compared with
 * literal bytes, and readFrame gets answers put together by hand, so a mistake shared by writer
 * and reader would still show.
 */
import { gunzipSync, gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { audioFrame, endFrame, readFrame, requestFrame } from "./frames";

const number = (value: number) => {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
};
/**
 * An odd flag puts the sequence number 7 before the length. With flags 3 and two header words the
 * length begins at 2 * 4 + 4 = 12, and readFrame has to find it there.
 */
const answer = (said: object, flags: number, headerWords = 1) => {
  const payload = gzipSync(JSON.stringify(said));
  const header = Buffer.alloc(headerWords * 4);
  header.set([0x10 | headerWords, 0x90 | flags, 0x11, 0]);
  return Buffer.concat([header, ...(flags & 1 ? [number(7)] : []), number(payload.length), payload]);
};

test("a request is packed, sound goes out as it is, and the last frame says that nothing follows", () => {
  const request = requestFrame({ user: "语音" });
  expect([...request.subarray(0, 4)]).toEqual([0x11, 0x10, 0x11, 0]);
  expect(JSON.parse(gunzipSync(request.subarray(8)).toString())).toEqual({ user: "语音" });
  expect([...audioFrame(new Uint8Array([5, 6]))]).toEqual([0x11, 0x20, 0, 0, 0, 0, 0, 2, 5, 6]);
  expect([...endFrame()]).toEqual([0x11, 0x22, 0, 0, 0, 0, 0, 0]);
});

// The third row is final without a last flag, because its result is definite; the empty result
// after it is passed over. In the uncompressed error the length 6 counts UTF-8 bytes, not the two
// characters.
test.each([
  [answer({ result: { text: "今天" } }, 1), { kind: "text", text: "今天", isFinal: false }],
  [answer({ result: { text: "今天" } }, 3, 2), { kind: "text", text: "今天", isFinal: true }],
  [answer({ result: [{ text: "甲", definite: true }, { text: "" }] }, 0), { kind: "text", text: "甲", isFinal: true }],
  [answer({ text: "乙", result: [] }, 2), { kind: "text", text: "乙", isFinal: true }],
  [answer({ result: { text: "" } }, 1), undefined],
  [answer({ error: "quota" }, 1), { kind: "failure", message: "quota" }],
  [
    Buffer.concat([Buffer.from([0x11, 0xf0, 0x10, 0]), number(45000081), number(6), Buffer.from("超时")]),
    { kind: "failure", message: "豆包 ASR 错误 45000081: 超时" },
  ],
  [Buffer.from([0x11, 0xf0, 0x10]), undefined],
])("an answer of the service: %#", (frame, heard) => expect(readFrame(frame)).toEqual(heard));
