/*
 * Joins the builders and readers of the Responses protocol into one adapter; it borrows the model
 * catalogue of the completions protocol, and withKey adds the headers that the builders leave out.
 */
import { requestHeaders } from "@riziro/shared/providers";
import type { ProtocolAdapter } from "../adapter";
import { catalog } from "../openai-completions/catalog";
import { hasFailed, isAnswer, readAnswer, readEvent } from "./answer";
import { formQuestion, formRequest, formTest } from "./request";

export const openAiResponses: ProtocolAdapter = {
  formRequest,
  openReader: () => readEvent,
  formQuestion,
  readAnswer,
  withKey: (url, access) => ({ url, headers: requestHeaders("openai-responses", access) }),
  accountPath: "chat",
  ownPath: /\/responses/,
  formTest,
  isAnswer,
  catalog,
  refusals: { nameAddress: ["catalog", "test"] },
  pictures: {
    sign: '"type":"input_image"',
    // The words take the picture's place as an input_text part, so the message keeps its number of
    // parts.
    replace: ({ type }, text) => (type === "input_image" ? { type: "input_text", text } : undefined),
  },
  hasFailed,
};
