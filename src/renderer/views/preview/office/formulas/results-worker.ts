import { fillResults } from "./fill-results";

self.addEventListener("message", ({ data }: MessageEvent<ArrayBuffer>) => {
  const filled = fillResults(new Uint8Array(data))?.buffer;
  self.postMessage(filled, { transfer: filled ? [filled] : [] });
});
