import { hasChineseFormats, writeChineseFormats } from "./chinese-formats";
import { fillResults } from "./fill-results";

self.addEventListener("message", ({ data }: MessageEvent<ArrayBuffer>) => {
  const given = new Uint8Array(data);
  const calculated = fillResults(given);
  const filled = (hasChineseFormats(given) ? writeChineseFormats(calculated ?? given) : calculated)?.buffer;
  self.postMessage(filled, { transfer: filled ? [filled] : [] });
});
