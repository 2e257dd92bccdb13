/*
 * Two tables pin how messages about presets are read. The first runs detectPresetIntents on
 * requests, denials and questions, and joins the result with spaces, so the order of the intents
 * counts too. The second splits each row into single replies and passes them to the confirmation
 * or cancellation check; near misses such as "note" must fail.
 */
import { expect, test } from "vitest";
import { detectPresetIntents, isPresetChangeCancellation, isPresetChangeConfirmation } from "./intents";

test.each([
  ["帮我创建一个代码审查预设", "create"],
  ["把这套做法固化成预设", "create"],
  ["把当前会话切换到代码模式", "switch"],
  ["换成极简预设", "switch"],
  ["基于标准预设创建一个新预设", "copy create"],
  ["请把审查预设的描述修改一下，然后更新预设", "propose_update"],
  ["把审查预设设为默认", "propose_default"],
  ["Set the review preset as default", "propose_default"],
  ["don't create a preset", "create"],
  ["Switch this session to the code agent preset", "switch"],
  ["recreate presets", ""],
  ["不要创建预设", ""],
  ["如何创建预设？", ""],
  ["先别创建预设", ""],
  ["分别创建两个预设", "create"],
  ["特别想创建一个严格级别的预设", "create"],
  ["不用急，帮我创建一个预设", "create"],
  ["不要联网\n帮我创建一个审查预设", "create"],
  ["创建一个禁止修改文件的预设", "create"],
  ["预设有哪些？顺便创建一个预设", ""],
  ["帮我创建一个\n预设", ""],
  [" ", ""],
])("'%s' asks for '%s'", (message, intents) => {
  expect(detectPresetIntents(message).join(" ")).toBe(intents);
});

test.each([
  ["确认。 好的 Yes! 确认执行 就这样", isPresetChangeConfirmation, true],
  ["确认，执行 我确认 不确定", isPresetChangeConfirmation, false],
  ["取消 算了！ No", isPresetChangeCancellation, true],
  ["取消它 note", isPresetChangeCancellation, false],
])("%s", (replies, isReply, expected) => {
  // Compares whole arrays, so one reply that is read otherwise fails its row.
  expect(replies.split(" ").map((reply) => isReply(reply))).toEqual(replies.split(" ").map(() => expected));
});
