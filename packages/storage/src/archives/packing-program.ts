/** What runs in a packing thread. */
import { parentPort } from "node:worker_threads";
import { packSmallFiles, type ArchivedFile } from "./small-files";

parentPort!.on("message", (files: readonly ArchivedFile[]) => {
  const { bytes, files: packed } = packSmallFiles(files);
  // A copy of its own, which changes hands without another one.
  const own = new Uint8Array(bytes);
  parentPort!.postMessage({ bytes: own, files: packed }, [own.buffer]);
});
