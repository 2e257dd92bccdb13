/*
 * Announces that it has begun, then answers with the finished workbook, or with undefined when no
 * step had anything to change.
 */
import { BEGUN } from "../../../../lib/ask-worker";
import { writeFormats } from "./drawn-formats";
import { fillResults } from "./fill-results";
import { giveTitlesRoom } from "./title-heights";

self.addEventListener("message", ({ data }: MessageEvent<ArrayBuffer>) => {
  self.postMessage(BEGUN);
  const given = new Uint8Array(data);
  let made: Uint8Array<ArrayBuffer> | undefined;
  // Results come first, because writeFormats reads the values that fillResults writes.
  for (const work of [fillResults, writeFormats, giveTitlesRoom]) made = work(made ?? given) ?? made;
  self.postMessage(made?.buffer, { transfer: made ? [made.buffer] : [] });
});
