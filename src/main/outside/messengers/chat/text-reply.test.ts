/*
 * Plays three ends of a turn to one text reply, the middle one with nothing new said, and checks
 * what the chat hears.
 */
import type { RunCompletion } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { createTextReply } from "./text-reply";

test("background work that ends without a word says nothing after the answer", async () => {
  const heard: string[] = [];
  const reply = createTextReply(async (text) => void heard.push(text));
  const ended: RunCompletion = { sessionId: "s", messages: [], stoppedByUser: false };
  const say = (text: string) =>
    reply.hear({ kind: "sdk_message", message: { type: "assistant", message: { content: [{ type: "text", text }] } } });
  say("在后台跑着");
  await reply.end({ ...ended, backgroundTasksPending: true });
  // No text since the last end and no failure: silence, not the notice for an empty answer.
  await reply.end(ended);
  say("跑完了");
  await reply.end(ended);
  expect(heard).toEqual(["在后台跑着", "跑完了"]);
});
