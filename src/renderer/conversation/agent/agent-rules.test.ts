/*
 * Checks the rules behind an agent session with tables of inputs and expected results: whether its
 * channel and model can be used, what a repeated prompt says, which models are listed, which
 * preset applies, and how chosen rows become an answer. The binding and model tests share
 * `channels`, and the preset test has its own fixtures, so a change to a fixture can alter several
 * expected rows.
 */
import type { Channel, UserQuestion } from "@riziro/shared/messages";
import type { AgentPreset } from "@riziro/shared/presets";
import { expect, test, vi } from "vitest";
import { buildModelOptions, mergeOfficialModels, type ModelOption } from "../models/model-options";
import { answerText, noAnswer, withRowChosen } from "./banners/question-answers";
import { agentModelBindingStatus } from "./binding";
import { findCurrentPreset } from "./controls/session-presets";
import { promptAgain } from "./sending/own-prompts";

// The desktop bridge is an empty object: the modules can be imported, but a rule that called the
// host would fail here.
vi.mock("../../lib/desktop-api", () => ({ desktopAPI: {} }));

const models = [
  { id: "on", name: "", enabled: true },
  { id: "off", name: "", enabled: false },
];
/**
 * "both" names no runtimes and so counts for either engine, while "pi-only" is limited to one.
 * Each channel has the same enabled and disabled model.
 */
const channels = [
  { id: "both", provider: "anthropic-compatible", enabled: true, models },
  { id: "pi-only", provider: "anthropic-compatible", enabled: true, agentRuntimes: ["pi"], models },
  { id: "disabled", provider: "anthropic-compatible", enabled: false, models },
] as Channel[];

// The columns are runtime, channel, model, agent channel ids and expected status. Pi is "ok" with
// an empty id list, but Claude needs the channel in it: "both" fails with [] and passes with
// ["both"]. Being listed is not enough either, as "pi-only" shows.
test.for([
  ["pi", undefined, "on", [], "unbound"],
  ["pi", "gone", "on", [], "channel_missing"],
  ["pi", "disabled", "on", [], "channel_disabled"],
  ["pi", "both", "off", [], "model_unavailable"],
  ["pi", "both", undefined, [], "model_unavailable"],
  ["pi", "both", "on", [], "ok"],
  ["claude", "both", "on", [], "model_unavailable"],
  ["claude", "both", "on", ["both"], "ok"],
  ["claude", "pi-only", "on", ["pi-only"], "model_unavailable"],
] as const)(
  "on %s, channel %s with model %s (agent channels %j) is %s",
  ([runtime, channelId, modelId, ids, status]) => {
    expect(agentModelBindingStatus(channels, ids, { runtime, channelId, modelId })).toBe(status);
  },
);

// The second column holds new words from the person. Without them the agent gets again what it was
// told before; with them, the old text is kept and the new words are added below a note that they
// take precedence.
test.each([
  [undefined, undefined, "搜索：甲", undefined],
  ["只读这些会话", undefined, "只读这些会话", "搜索：甲"],
  ["只读这些会话", "搜索：乙", "只读这些会话\n\n用户后来改写了这条消息，以改写后的为准：\n搜索：乙", "搜索：乙"],
])("a prompt for which the agent was told %j is sent again, as %j", async (_promptText, words, text, shownText) => {
  const message = { type: "user", message: { content: "搜索：甲" }, _promptText } as const;
  // `shownText` is compared only in the rows that expect one.
  expect(await promptAgain("s", message, words)).toMatchObject({ text, ...(shownText && { shownText }) });
});

test("a model that the engine cannot use stays in the list and says why", () => {
  // Two entries are left of three channels with two models each: the disabled channel and the
  // disabled model drop out, while an engine mismatch is kept with its reason.
  expect(buildModelOptions(channels, "claude").map((each) => [each.channelId, each.runtimeUnavailableReason])).toEqual([
    ["both", undefined],
    ["pi-only", "仅支持 Pi 引擎"],
  ]);
});

test("a model that several official channels offer is listed once, as the one in use", () => {
  // Two managed copies merge into one entry with a count of 2, and the unmanaged channel stays
  // apart with 1. The first copy stands for both unless the chosen model belongs to the other, as
  // with "b" below.
  const official = ["a", "b"].map((id) => ({ ...channels[0]!, id, serverManaged: true }));
  const models = buildModelOptions([...official, channels[0]!]);
  const listed = (chosen?: ModelOption) =>
    mergeOfficialModels(models, chosen).map(({ channelId, channelCount }) => [channelId, channelCount]);
  expect(listed()).toEqual([
    ["a", 2],
    ["both", 1],
  ]);
  expect(listed(models.find(({ channelId }) => channelId === "b"))[0]).toEqual(["b", 2]);
});

/**
 * Two presets share the id "twice", so a bare id does not settle which is meant. The others are
 * out of reach from "here": one belongs to another workspace, one is switched off.
 */
const presets = [
  { id: "standard", name: "标准", isBuiltin: true, version: "2" },
  { id: "twice", name: "全局", scope: "user-global" },
  { id: "twice", name: "本地", version: "2" },
  { id: "foreign", name: "别处", workspaceSlug: "other" },
  { id: "off", name: "停用", scope: "user-global", enabledInWorkspace: false },
] as AgentPreset[];
const local = { presetId: "twice", presetScope: "workspace", workspaceSlug: "here" } as const;

// No reference at all gives the built-in standard. A built-in is found even when the session
// recorded version 1 and the preset is now 2; the same difference in a workspace preset gives
// none.
test.for([
  [{}, "标准"],
  [{ presetReference: { presetId: "standard", presetScope: "builtin-meta", presetVersion: "1" } }, "标准"],
  [{ presetId: "twice" }, undefined],
  [{ presetReference: local }, "本地"],
  [{ presetReference: { ...local, presetVersion: "1" } }, undefined],
  [{ presetId: "foreign" }, undefined],
  [{ presetId: "off" }, undefined],
] as const)("the preset of a session with %j is %s", ([session, name]) => {
  expect(findCurrentPreset(presets, session, "here")?.name).toBe(name);
});

// Rows 0 and 1 are the options and row 2 is the person's own text. With a single answer the last
// chosen row stands. With several, a row chosen twice is off again, and the answer follows the
// order of the options, so [1, 0, 2] still begins with "甲".
test.for([
  [false, [0, 1], "乙"],
  [false, [0, 2], "自己的话"],
  [false, [2, 0], "甲"],
  [true, [1, 0, 2], "甲, 乙, 自己的话"],
  [true, [0, 2, 0, 2], ""],
] as const)("with several answers allowed: %s, choosing the rows %j answers %j", ([multiSelect, rows, text]) => {
  const question: UserQuestion = { question: "?", multiSelect, options: [{ label: "甲" }, { label: "乙" }] };
  // The spaces around the text show that the answer is trimmed.
  const written = { ...noAnswer, customText: " 自己的话 " };
  expect(
    answerText(
      question,
      (rows as readonly number[]).reduce((answer, row) => withRowChosen(question, answer, row), written),
    ),
  ).toBe(text);
});
