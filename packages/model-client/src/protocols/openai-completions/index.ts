import { openAiRequestHeaders } from "@riziro/shared/providers";
import type { ProtocolAdapter } from "../adapter";
import { readAnswer, readEvent } from "./answer";
import { formQuestion, formRequest } from "./request";

export const openAiCompletions: ProtocolAdapter = {
  formRequest,
  openReader: () => readEvent,
  formQuestion,
  readAnswer,
  withKey: (url, { provider, apiKey }) => ({ url, headers: openAiRequestHeaders(provider, apiKey) }),
};
