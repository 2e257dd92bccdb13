/*
 * Runs a turn's reply against a platform that is faked at its edges, and looks at what reaches the
 * chat. The helper opens a reply whose card updates end up in one list and whose posted messages
 * in another; its two switches make the platform turn down the final card or fail to deliver the
 * messages. The tests then end the turn, once or twice, and compare the lists.
 */
import type { RunCompletion } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import type { Said } from "../platform";
import type { Messenger } from "./messenger";
import { openTurnReply } from "./turn-reply";

async function openReply({ takesLastCard = true, isDelivered = true } = {}) {
  const cards: string[] = [];
  const letters: string[] = [];
  const ask = async (_path: string, { method, body }: { method?: string; body?: object } = {}) => {
    if (method === "POST") return { data: { card_id: "card" } };
    const card = JSON.stringify(body);
    // The finished card has no "回复" in it and is turned down. The closing words that point to the
    // reply elsewhere do contain it, so they get through.
    if (!takesLastCard && !card.includes("回复")) throw new Error("不能显示");
    cards.push(card);
    return {};
  };
  const write = (said: readonly Said[]) => ({
    post() {
      letters.push(JSON.stringify(said));
      return { isSafe: Promise.resolve(), isOver: Promise.resolve(isDelivered) };
    },
    drop() {},
  });
  const messenger = { send: async () => "om_1" } as unknown as Messenger;
  const parts = {
    service: { ask },
    messenger,
    openCards: { opened() {}, closed() {} },
    mention: (text: string) => text,
  };
  const reply = await openTurnReply(parts, { chatId: "oc_1", heading: () => "报告", write });
  const end = (completion: Partial<RunCompletion>) => reply.end(completion as RunCompletion);
  return { cards, letters, end };
}

test("what goes wrong behind the first answer is told too", async () => {
  const { letters, end } = await openReply();
  await end({ outcomeStatus: "completed", backgroundTasksPending: true });
  // The card has shown the answer, so the prepared message was dropped and never posted.
  expect(letters).toEqual([]);
  await end({ outcomeStatus: "failed", resultErrors: ["没有额度"] });
  expect(letters).toEqual([expect.stringContaining("没有额度")]);
});

test.each([
  [true, "回复见下方消息"],
  [false, "回复没能发到这里"],
])("a card that cannot show the reply says where that is (delivered: %s)", async (isDelivered, words) => {
  const { cards, end } = await openReply({ takesLastCard: false, isDelivered });
  await end({ outcomeStatus: "completed" });
  // Polled, because end resolves once the message is safe and the card is closed only after its
  // delivery is settled.
  await expect.poll(() => cards.at(-1)).toContain(words);
});
