/*
 * Pins down what namesOfChats returns for five chats at once: a unique person needs no addition,
 * two groups called 周会 are told apart by their bots, and two WeChat chats only by the end of their
 * ids.
 */
import { expect, test } from "vitest";
import { namesOfChats } from "./chat-names";

test("chats are called by their people, and two of one name can be told apart", () => {
  expect(
    namesOfChats([
      { chatId: "oc_1", userName: "王芳", botName: "小助手" },
      { chatId: "oc_2", chatType: "group", groupName: "周会", botName: "小助手" },
      { chatId: "oc_3", chatType: "group", groupName: "周会", botName: "管家" },
      { chatId: "wx_111111", type: "wechat", botName: "微信" },
      { chatId: "wx_222222", type: "wechat", botName: "微信" },
    ]),
  ).toEqual([
    "王芳 · 飞书",
    "周会 · 飞书 · 小助手",
    "周会 · 飞书 · 管家",
    "单聊 · 微信 · 微信 · 111111",
    "单聊 · 微信 · 微信 · 222222",
  ]);
});
