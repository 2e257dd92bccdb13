/*
 * Reads one entry of a model list into an id and a name, leaves out models made for another
 * purpose, and refuses lists that go on over further pages.
 */
import { optionalText, requiredText, type ModelCatalog } from "../catalog";

/** Models whose names say that they do something else than answer. */
const OTHER_PURPOSE = /(^|[-_/])(embed|embeddings?|ocr|tts|transcribe|transcription|moderation|realtime)(?=$|[-_/])/i;

export const catalog: ModelCatalog = {
  list: "data",
  readModel(entry) {
    if ("object" in entry && entry["object"] !== "model") throw new Error("模型目录条目 object 无效");
    const id = requiredText(entry, "id");
    optionalText(entry, "name");
    // "text-embedding-3-small" is left out, while a listed word inside a longer one does not
    // count.
    return OTHER_PURPOSE.test(id) ? undefined : { id, name: id };
  },
  readNext({ has_more: hasMore = false, nextPageToken, next }) {
    if (hasMore !== false || nextPageToken || next) throw new Error("此 OpenAI 模型目录分页协议不受支持");
    return undefined;
  },
};
