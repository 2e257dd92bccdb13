import { withGeminiKey } from "@riziro/shared/providers";
import type { ProtocolAdapter } from "../adapter";
import { catalog } from "./catalog";
import { isAnswer, openReader, readAnswer } from "./answer";
import { formQuestion, formRequest, formTest } from "./request";

export const googleGenerativeAi: ProtocolAdapter = {
  formRequest,
  openReader,
  formQuestion,
  readAnswer,
  withKey: (url, { apiKey }) => ({
    url: withGeminiKey(url, apiKey),
    headers: { "content-type": "application/json" },
  }),
  accountPath: "root", // the model is named in the path
  formTest,
  isAnswer,
  catalog,
  refusals: { wrongKey: [400, 403], nameAddress: [] },
  pictures: {
    sign: /"inlineData"/,
    replace: (part, text) => ("inlineData" in part ? { text } : undefined),
  },
};
