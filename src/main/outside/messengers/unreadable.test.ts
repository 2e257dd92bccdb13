/*
 * One sample message of each platform goes through its reader, once with a kind that people send
 * and once with one they don't. The first has to give an empty message with an explanation, the
 * second nothing at all.
 */
import { expect, test, vi } from "vitest";
import { readRobotMessage } from "./dingtalk/robot-message";
import { readMessageEvent } from "./feishu/message-event";
import { readMessage } from "./wechat/message";

const load = async () => new Uint8Array();
const platforms = {
  dingtalk: (msgtype: string) =>
    readRobotMessage({ msgId: "1", conversationId: "c", sessionWebhook: "https://a.cn", msgtype }, load)?.message,
  feishu: (message_type: string) =>
    readMessageEvent(
      { sender: { sender_type: "user" }, message: { message_id: "1", chat_id: "c", message_type } },
      { botOpenId: undefined, load },
    )?.message,
  wechat: (kind: string) => readMessage({ from_user_id: "a", message_id: 1, item_list: [{ [kind]: {} }] }, load),
};

// `constructor` is a name that every plain object inherits, so it would find something if
// `tellUnreadable` looked beyond the own keys of its table.
test.each<[keyof typeof platforms, sent: string, unsent: string]>([
  ["dingtalk", "audio", "constructor"],
  ["feishu", "merge_forward", "system"],
  ["wechat", "video_item", "notice_item"],
])(
  "on %s who sends %s hears that nobody reads it, and %s, which nobody writes, has no answer",
  (name, sent, unsent) => {
    vi.spyOn(console, "info").mockImplementation(() => {});
    expect(platforms[name](sent)).toMatchObject({
      text: "",
      files: [],
      unreadable: expect.stringMatching(/读不了.+只能读/),
    });
    expect(platforms[name](unsent)).toBeUndefined();
  },
);
