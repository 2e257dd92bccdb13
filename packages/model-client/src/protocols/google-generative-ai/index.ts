import { withGeminiKey } from "@riziro/shared/providers";
import type { ProtocolAdapter } from "../adapter";
import { openReader, readAnswer } from "./answer";
import { formQuestion, formRequest } from "./request";

export const googleGenerativeAi: ProtocolAdapter = {
  formRequest,
  openReader,
  formQuestion,
  readAnswer,
  withKey: (url, { apiKey }) => ({
    url: withGeminiKey(url, apiKey),
    headers: { "content-type": "application/json" },
  }),
};
