import { hasChineseFormats, writeChineseFormats } from "./chinese-formats";
import { fillResults } from "./fill-results";
import { giveTitlesRoom } from "./title-heights";

self.addEventListener("message", ({ data }: MessageEvent<ArrayBuffer>) => {
  const given = new Uint8Array(data);
  const calculated = fillResults(given);
  const written = hasChineseFormats(given) ? writeChineseFormats(calculated ?? given) : calculated;
  const filled = (giveTitlesRoom(written ?? given) ?? written)?.buffer;
  self.postMessage(filled, { transfer: filled ? [filled] : [] });
});
