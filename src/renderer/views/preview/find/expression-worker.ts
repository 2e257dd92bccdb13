/*
 * Searches each text in a thread that can be ended from outside. It reports its start first, so
 * that loading the program can be told from searching; without a finder each text gets an empty
 * list.
 */
import { createFinder } from "@riziro/shared/text-search";
import { BEGUN } from "../../../lib/ask-worker";
import type { ExpressionSearch } from "./expression-search";

self.addEventListener("message", ({ data }: MessageEvent<ExpressionSearch>) => {
  self.postMessage(BEGUN);
  const findIn = createFinder(data.query, data.options);
  self.postMessage(data.texts.map((text) => findIn?.(text) ?? []));
});
