import { createFinder } from "@riziro/shared/text-search";
import type { ExpressionSearch } from "./expression-search";

self.addEventListener("message", ({ data }: MessageEvent<ExpressionSearch>) => {
  const findIn = createFinder(data.query, data.options);
  self.postMessage(data.texts.map((text) => findIn?.(text) ?? []));
});
