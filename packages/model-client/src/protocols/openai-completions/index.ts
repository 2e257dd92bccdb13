/*
 * Joins the request builders, the answer readers and the model catalogue into one adapter for the
 * chat completions protocol; the builders return only address and body, and the headers with the
 * key come from withKey.
 */
import { requestHeaders } from "@riziro/shared/providers";
import type { ProtocolAdapter } from "../adapter";
import { textInstead } from "../cache-mark";
import { catalog } from "./catalog";
import { isAnswer, readAnswer, readEvent } from "./answer";
import { formQuestion, formRequest, formTest } from "./request";

export const openAiCompletions: ProtocolAdapter = {
  formRequest,
  openReader: () => readEvent,
  formQuestion,
  readAnswer,
  withKey: (url, access) => ({ url, headers: requestHeaders("openai-completions", access) }),
  accountPath: "chat",
  ownPath: /\/chat\/completions/,
  formTest,
  isAnswer,
  catalog,
  refusals: { nameAddress: ["catalog", "test"] },
  pictures: {
    sign: '"type":"image_url"',
    // Undefined leaves a part that is no picture as it is.
    replace: (part, words) => (part["type"] === "image_url" ? textInstead(part, words) : undefined),
  },
};
