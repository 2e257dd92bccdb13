/*
 * Pins the form's rules with plain values and no host: what blocks a save, how fetched models are
 * merged, which models a new channel starts with, and what a save sends. Most cases start from one
 * valid form and spread a small change over it, so a result can be traced to that change. Expected
 * messages are compared as exact text, so rewording one in the rules breaks its case here.
 */
import type { Channel, ChannelModel } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { describeOutdatedKey, enableFirstModels, mergeFetchedModels, validateChannelForm } from "./form-rules";
import { changesBetween, valuesFor, valuesOf, withProvider, type ChannelFormValues } from "./form-values";

const model = (id: string, fields: Partial<ChannelModel> = {}): ChannelModel => ({
  id,
  name: id,
  enabled: false,
  ...fields,
});
const usable: ChannelFormValues = { ...valuesFor("deepseek"), apiKey: "key", models: [model("a", { enabled: true })] };

// Rows with several faults fix the order of the checks: name, address, key, then models. The two
// xai rows keep the DeepSeek address from `usable`, so only the sign-in mode decides whether a key
// is asked for.
test.each<[message: string | null, change: Partial<ChannelFormValues>]>([
  [null, {}],
  ["请填写供应商名称", { name: " ", baseUrl: "", apiKey: "", models: [] }],
  ["请填写服务端点", { baseUrl: "", apiKey: "" }],
  ["请填写 API Key", { apiKey: " ", models: [] }],
  ["尚未配置模型，请先从供应商获取或手动添加", { models: [] }],
  ["尚未启用任何模型，请从可用模型中至少启用一个", { models: [model("a")] }],
  [null, { provider: "ollama", apiKey: "" }],
  [null, { provider: "openai-codex", baseUrl: "", apiKey: "" }],
  [null, { provider: "xai", credentialMode: "oauth", apiKey: "" }],
  ["请填写 API Key", { provider: "xai", credentialMode: "api-key", apiKey: "" }],
])("%s: %o", (message, change) => expect(validateChannelForm({ ...usable, ...change })).toBe(message));

test("a fetched list replaces fetched models and leaves those that were added by hand", () => {
  const models = [
    model("mine", { source: "manual", name: "Mine" }),
    model("old", { source: "fetched", enabled: true }),
    model("kept", { source: "fetched", enabled: true, context1m: true }),
  ];
  // "new" is listed twice on purpose. A Map keeps the first position but the last value, so it
  // comes before "kept" and yet carries the name "3".
  const result = {
    success: true,
    models: ["mine", "new", "kept", "new"].map((id, place) => ({ id, name: `${place}` })),
  };
  expect(mergeFetchedModels(models, result)).toEqual([
    models[0],
    model("new", { name: "3", source: "fetched" }),
    model("kept", { name: "2", source: "fetched", enabled: true, context1m: true }),
  ]);
  // `toBe` asks for the very same array: a failed fetch must hand back the list untouched, not a
  // copy.
  expect(mergeFetchedModels(models, { ...result, success: false })).toBe(models);
});

test("a new channel can be used without choosing models", () => {
  const enabledOf = (ids: string[], chosen = "") =>
    enableFirstModels(ids.map((id) => model(id, { enabled: id === chosen })))
      .filter(({ enabled }) => enabled)
      .map(({ id }) => id);
  // Nine ids, one more than the short list of eight, so the choice by long window applies.
  const many = ["gpt-3.5-turbo", "gpt-4", "gpt-4o", "gpt-5.5", "o1", "o3", "gpt-4.1", "gpt-6", "davinci"];
  expect(enabledOf(["a", "b"])).toEqual(["a", "b"]);
  // "bge" counts only as a whole part of an id: "bge-m3" is left out, "bgelike" is not.
  expect(enabledOf(["text-embedding-3", "qwen3-embedding:8b", "bge-m3", "bgelike"])).toEqual(["bgelike"]);
  expect(enabledOf(many)).toEqual(["gpt-5.5", "gpt-6"]);
  // One model that is already on counts as a choice, and nothing is added to it.
  expect(enabledOf(many, "o1")).toEqual(["o1"]);
  expect(enabledOf([..."abcdefghijkl"])).toEqual([..."abcdefgh"]);
});

test("another provider brings its own address; only a name that the user gave stays", () => {
  // `usable` still has the label that DeepSeek filled in, so its name is replaced.
  const next = withProvider(usable, "zhipu");
  expect(next).toMatchObject({ name: "智谱 GLM", baseUrl: valuesFor("zhipu").baseUrl, apiKey: "", models: [] });
  expect(withProvider({ ...usable, name: "公司账号" }, "zhipu").name).toBe("公司账号");
});

test("only what differs is sent, and never a blank key", () => {
  const saved = valuesOf({ ...usable, id: "1", agentBaseUrl: "https://a.cn" } as unknown as Channel);
  expect(changesBetween(saved, saved)).toBeNull();
  // The blank agent address is sent, because leaving it out would mean that it has not changed.
  expect(changesBetween(saved, { ...saved, name: "新名称 ", agentBaseUrl: "" })).toEqual({
    name: "新名称",
    agentBaseUrl: "",
  });
  expect(changesBetween(saved, { ...saved, apiKey: " new\n" })).toEqual({ apiKey: "new" });
});

test("a stored key does not go on to another provider", () => {
  const saved = { provider: "xai", credentialMode: "oauth" } as Channel;
  expect(describeOutdatedKey(saved, valuesFor("xai"))).toBe("切换 API Key 认证后请填写新的 API Key");
  expect(describeOutdatedKey(saved, valuesFor("zhipu"))).toBe("更换供应商后请填写新的 API Key");
  // Ollama's key is optional, so moving there asks for none.
  expect(describeOutdatedKey(saved, valuesFor("ollama"))).toBeNull();
  expect(describeOutdatedKey(saved, { ...valuesFor("zhipu"), apiKey: "new" })).toBeNull();
});
