/*
 * Joins the Gemini request and answer functions to the adapter interface, and adds the model
 * catalog, the key handling and the swap of images for text. The forming functions leave the key
 * out; withKey puts it into the address and adds the headers.
 */
import { requestHeaders, withGeminiKey } from "@riziro/shared/providers";
import type { ProtocolAdapter } from "../adapter";
import { optionalText, requiredText, type ModelCatalog } from "../catalog";
import { isAnswer, readAnswer, readEvent } from "./answer";
import { formQuestion, formRequest, formTest } from "./request";

const catalog: ModelCatalog = {
  list: "models",
  pageParameter: "pageToken",
  readModel(entry) {
    // The prefix is cut off so that the id is the bare model name.
    const id = requiredText(entry, "name").replace(/^models\//, "");
    if (!id.trim()) throw new Error("Google 模型 name 无效");
    const { supportedGenerationMethods: methods } = entry;
    // A missing or blank display name falls back to the id.
    const model = { id, name: optionalText(entry, "displayName") ?? id };
    if (methods == null) return model;
    if (!Array.isArray(methods) || methods.some((method) => typeof method !== "string")) {
      throw new Error("Google 模型生成能力结构无效");
    }
    // A model that cannot generate content is left out without an error, while a malformed list of
    // methods throws.
    return methods.includes("generateContent") ? model : undefined;
  },
  readNext: (answer) => (answer["nextPageToken"] ? requiredText(answer, "nextPageToken") : undefined),
};

export const googleGenerativeAi: ProtocolAdapter = {
  formRequest,
  // Reading keeps no state, so each reader is the same function.
  openReader: () => readEvent,
  formQuestion,
  readAnswer,
  withKey: (url, access) => ({
    url: withGeminiKey(url, access.apiKey),
    headers: requestHeaders("google-generative-ai", access),
  }),
  accountPath: "root", // the model is named in the path
  ownPath: /\/v1beta\/models\//,
  formTest,
  isAnswer,
  catalog,
  refusals: { nameAddress: [] },
  pictures: {
    sign: '"inlineData"',
    replace: (part, text) => ("inlineData" in part ? { text } : undefined),
  },
};
