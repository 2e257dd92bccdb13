import { anthropicRequestHeaders } from "@riziro/shared/providers";
import { version } from "../../../../../package.json";
import type { ProtocolAdapter } from "../adapter";
import { openReader, readAnswer } from "./answer";
import { formQuestion, formRequest } from "./request";

export const anthropicMessages: ProtocolAdapter = {
  formRequest,
  openReader,
  formQuestion,
  readAnswer,
  withKey: (url, { provider, apiKey }) => ({ url, headers: anthropicRequestHeaders(provider, apiKey, version) }),
};
