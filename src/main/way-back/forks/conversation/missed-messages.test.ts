/*
 * Checks `missedIn` with logs and records written as short strings of words. `logOf` and
 * `recordOf` turn them into messages and JSON lines, and `compare` feeds both to `missedIn` and
 * returns the names it reports, with the number of lines it read.
 */
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { expect, test } from "vitest";
import { missedIn } from "./missed-messages";

/** "q" begins a turn, "j" joins it, "a" answers, "?" is a reply that was cut off. The bar stands between turns. */
function logOf(text: string): SDKMessage[] {
  return text.split(" | ").flatMap((turn, number) =>
    turn.split(" ").map((word) => {
      // Each part between bars has its own `runId`; a change of it is what begins a new turn in
      // `wordsIn`.
      const _provenance = { schemaVersion: 1, messageId: word, author: { type: "user" }, runId: `run ${number}` };
      const content = [{ type: "text", text: word === "/compact" ? word : `说 ${word}` }];
      const type = /^[a?]/.test(word) ? "assistant" : "user";
      return { type, uuid: word, message: { content }, _provenance } as SDKMessage;
    }),
  );
}

/** The quoted ones were noted by earlier versions, which gave no names to what was said. */
const recordOf = (text: string) =>
  text.split(" ").map((word) => {
    if (word.startsWith("a")) return JSON.stringify({ reply: word });
    const isNamed = !word.startsWith("'");
    // Empty `prompts`, unlike absent ones, make `missedIn` search by text. The line before and the
    // space after show that the words are found as a line of their own.
    return JSON.stringify({ prompts: isNamed ? [word] : [], text: `现在几点\n说 ${word.replace("'", "")} ` });
  });

const form = {
  // A reply that was cut off has no name, so no line can note it.
  replyIdOf: ({ uuid }: SDKMessage) => (uuid?.startsWith("?") ? undefined : uuid),
  meaningOf: (record: object) => record,
};

async function compare(log: string, record: string) {
  const lines = recordOf(record).toReversed();
  let readCount = 0;
  async function* newestLines() {
    // Counted as it is handed over, so the count shows where `missedIn` stopped.
    for (const line of lines) yield (readCount++, line);
  }
  const { messages } = await missedIn(logOf(log), true, newestLines(), form);
  return { missed: messages.map(({ uuid }) => uuid).join(" "), readCount };
}

// In "q1 j1 a1 | q2" against "q1 a1", a1 is read first, but j1 lies before it, so reading goes on.
// Once q1 is noted, j1 and q2 both lie after a sure word, and they are the answer.
test.each([
  ["nothing", "q1 a1 | q2 a2", "q1 a1 q2 a2", ""],
  ["what was stopped too early", "q1 a1 | q2", "q1 a1", "q2"],
  ["not what was read and never answered", "q1 a1 | q2", "q1 a1 q2 a-empty", ""],
  ["not what a turn was told that a crash has ended", "q1 a1 | q2 | q3", "q1 a1 q3", ""],
  ["what joined a turn and came too late", "q1 j1 a1 | q2", "q1 a1", "j1 q2"],
  ["not what was read later than it was said", "q1 j1 a1 a2 | q2", "q1 a1 j1 a2", "q2"],
  ["what came too late, when the last reply was cut off", "q1 a1 j1 ?1 | q2", "q1 a1", "j1 q2"],
  ["not what a later prompt has told", "q1 j1 a1 | q2 a2", "q1 a1 q2 a2", ""],
  ["turns that the record has lost", "q1 a1 | q2 ?2 | q3 a3", "q1 a1", "q2 ?2 q3 a3"],
  ["replies that the record has lost", "q1 a1 a2 a3", "q1 a1", "a2 a3"],
  ["no commands", "q1 | /compact", "q0", "q1"],
  ["of earlier versions what came too late", "q1 a1 | q2 j2", "'q1 a1 'q2", "j2"],
  ["of earlier versions not what was never answered", "q1 a1 | q2", "'q1 a1 'q2", ""],
  ["everything, when it is another's record", "q1 a1 | q2", "q7 a7", "q1 a1 q2"],
])("a runtime has missed %s", async (_, log, record, missed) => {
  expect((await compare(log, record)).missed).toBe(missed);
});

// The newest line, a1999, settles it: only "new" comes after, in a later turn, so one line is read
// of 4000.
test("of a long history only the end is compared", async () => {
  const turns = Array.from({ length: 2000 }, (_, number) => `q${number} a${number}`);
  expect(await compare([...turns, "new"].join(" | "), turns.join(" "))).toEqual({ missed: "new", readCount: 1 });
});
