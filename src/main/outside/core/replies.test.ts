/*
 * Follows one reply whose beginning was missed, merging the Core's answers with the chunks heard
 * while either is ahead.
 */
import type { RecentMessages } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { createCoreReplies } from "./replies";

test("who comes while a reply is written gets each word once, whichever of the Core's two lines is ahead", () => {
  const replies = createCoreReplies();
  const say = (delta: string) => replies.hear("chat:stream:chunk", { conversationId: "c", runId: "r", delta });
  const answer = (content: string) =>
    ({
      messages: [],
      reply: { runId: "r", questionId: "q", content, reasoning: "", toolActivities: [] },
    }) as unknown as RecentMessages;
  const shown = (content: string) => replies.merge("c", answer(content))?.reply?.content;

  // "春眠" was written before anybody here listened.
  ["不觉", "晓，", "处处"].forEach(say);
  // The heard "不觉晓，处处" overlaps the end of the answer by four characters, so only "处处" is added.
  // isWhole is read first, before merge completes the reply.
  expect([replies.isWhole("c"), shown("春眠不觉晓，")]).toEqual([false, "春眠不觉晓，处处"]);
  say("闻啼鸟");
  expect([replies.isWhole("c"), shown("春眠不觉")]).toEqual([true, "春眠不觉晓，处处闻啼鸟"]);

  replies.forget();
  // With nothing heard, the answer is taken whole, and later chunks are appended to it.
  expect(shown("春眠不觉晓，")).toBe("春眠不觉晓，");
  say("处处");
  expect(shown("春眠不觉晓，处处")).toBe("春眠不觉晓，处处");
});
