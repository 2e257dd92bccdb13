/*
 * Reads Gemini's model list, keeping models that can generate content and following nextPageToken
 * until it is missing or empty.
 */
import { requiredText, type ModelCatalog } from "../catalog";

export const catalog: ModelCatalog = {
  list: "models",
  pageParameter: "pageToken",
  readModel(entry) {
    // "models/abc" becomes "abc"; a name of the prefix alone is refused below.
    const id = requiredText(entry, "name").replace(/^models\//, "");
    if (!id.trim()) throw new Error("Google 模型 name 无效");
    const { displayName, supportedGenerationMethods: methods } = entry;
    const model = { id, name: displayName == null ? id : requiredText(entry, "displayName") };
    // Without a list of methods there is nothing to rule the model out, so it stays.
    if (methods == null) return model;
    if (!Array.isArray(methods) || methods.some((method) => typeof method !== "string")) {
      throw new Error("Google 模型生成能力结构无效");
    }
    return methods.includes("generateContent") ? model : undefined;
  },
  readNext: (answer) => (answer["nextPageToken"] ? requiredText(answer, "nextPageToken") : undefined),
};
