/** Compares on a thread of its own: two texts with nothing in common take seconds. */
import { parseDiffFromFile, type FileDiffMetadata } from "@pierre/diffs";

export interface Comparison {
  name: string;
  oldContent: string;
  newContent: string;
}

self.addEventListener("message", ({ data }: MessageEvent<Comparison>) => {
  const { name, oldContent, newContent } = data;
  const compared = parseDiffFromFile({ name, contents: oldContent }, { name, contents: newContent });
  self.postMessage(compared satisfies FileDiffMetadata);
});
