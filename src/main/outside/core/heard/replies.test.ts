/*
 * Follows the record of replies that are being written, through the events that feed it. A reply
 * enters it when this desktop asks, when a first chunk names its run, or when the Core lists it
 * after a broken line. It leaves on completion, when the Core's list lacks it, or when the asking
 * is taken back.
 */
import { expect, test } from "vitest";
import { createCoreReplies } from "./replies";

const asked = { conversationId: "c", runId: "r", modelId: "m" };
const say = (delta: string, runId = "r") => ({ conversationId: "c", runId, delta });

test("who comes while a reply is written gets what was told so far, whoever has asked", () => {
  const replies = createCoreReplies();
  // The entry is there before the Core has said anything, with empty content.
  replies.asked(asked);
  expect(replies.inProgress("c")).toMatchObject({ runId: "r", model: "m", content: "" });
  const message = { id: "q" } as never;
  replies.hear("chat:stream:user", { conversationId: "c", message });
  ["春眠", "不觉晓"].forEach((delta) => replies.hear("chat:stream:chunk", say(delta)));
  expect(replies.inProgress("c")).toMatchObject({ questionId: "q", content: "春眠不觉晓" });
  replies.hear("chat:stream:complete", { conversationId: "c", runId: "r" });
  expect(replies.inProgress("c")).toBeUndefined();

  // Somebody at the Core: its run has no name before the first word.
  replies.hear("chat:stream:user", { conversationId: "c", message });
  expect(replies.inProgress("c")).toBeUndefined();
  // The chunk brings the run's name "s", and the question heard before it is joined to it.
  replies.hear("chat:stream:chunk", say("处处", "s"));
  expect(replies.inProgress("c")).toMatchObject({ runId: "s", questionId: "q", content: "处处" });
});

test("after a broken line the Core says which replies are under way", () => {
  const replies = createCoreReplies();
  replies.hear("chat:stream:chunk", say("春眠"));
  replies.hear("chat:stream:chunk", { ...say("别处"), conversationId: "d" });
  // The Core's list decides what stays: "c" keeps its text, "d" is not listed and goes, "e" is new
  // and starts empty.
  replies.restore([
    { conversationId: "c", runId: "r" },
    { conversationId: "e", runId: "t" },
  ]);
  expect(["c", "d", "e"].map((id) => replies.inProgress(id)?.content)).toEqual(["春眠", undefined, ""]);
  // A refused question takes the place of none.
  replies.asked({ ...asked, runId: "refused" })();
  expect(replies.inProgress("c")?.runId).toBe("r");
});
