/*
 * Joins the Messages request and answer functions to the adapter interface, and adds the parts
 * that belong to this protocol alone. In the catalog, readModel turns one entry into a model and
 * readNext finds the id that after_id takes for the following page.
 */
import { requestHeaders } from "@riziro/shared/providers";
import type { ProtocolAdapter } from "../adapter";
import { textInstead } from "../cache-mark";
import { optionalText, requiredText, type ModelCatalog } from "../catalog";
import { isAnswer, openReader, readAnswer } from "./answer";
import { formQuestion, formRequest, formTest } from "./request";

const catalog: ModelCatalog = {
  list: "data",
  pageParameter: "after_id",
  readModel(entry) {
    if ("type" in entry && entry["type"] !== "model") throw new Error("模型目录条目 type 无效");
    const id = requiredText(entry, "id");
    return { id, name: optionalText(entry, "display_name") ?? id };
  },
  readNext(answer, models) {
    const { has_more: hasMore } = answer;
    if (hasMore !== undefined && typeof hasMore !== "boolean") throw new Error("模型目录分页结构无效");
    // A missing has_more counts as the last page.
    if (!hasMore) return undefined;
    const last = requiredText(answer, "last_id");
    // The cursor has to be the id of a model in the list passed in; any other value fails the
    // whole listing.
    if (!models.some(({ id }) => id === last)) throw new Error("模型目录分页未前进");
    return last;
  },
};

export const anthropicMessages: ProtocolAdapter = {
  formRequest,
  openReader,
  formQuestion,
  readAnswer,
  withKey: (url, access) => ({ url, headers: requestHeaders("anthropic-messages", access) }),
  accountPath: "messages",
  ownPath: /\/v1\/messages/,
  formTest,
  isAnswer,
  catalog,
  refusals: { explainsKey: true, nameAddress: ["test"] },
  pictures: {
    sign: '"type":"image"',
    // The last part of a message may carry the cache mark, so textInstead moves it onto the text.
    replace: (part, words) => (part["type"] === "image" ? textInstead(part, words) : undefined),
  },
};
