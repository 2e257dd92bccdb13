import { anthropicRequestHeaders } from "@riziro/shared/providers";
import { version } from "../../../../../package.json";
import type { ProtocolAdapter } from "../adapter";
import { textInstead } from "../cache-mark";
import { catalog } from "./catalog";
import { isAnswer, openReader, readAnswer } from "./answer";
import { formQuestion, formRequest, formTest } from "./request";

export const anthropicMessages: ProtocolAdapter = {
  formRequest,
  openReader,
  formQuestion,
  readAnswer,
  withKey: (url, { provider, apiKey }) => ({ url, headers: anthropicRequestHeaders(provider, apiKey, version) }),
  accountPath: "messages",
  formTest,
  isAnswer,
  catalog,
  refusals: { wrongKey: [401], explainsKey: true, nameAddress: ["test"] },
  pictures: {
    sign: /"type" ?: ?"image"/,
    replace: (part, words) => (part["type"] === "image" ? textInstead(part, words) : undefined),
  },
};
