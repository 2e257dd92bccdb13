/*
 * Runs the pop-in decisions on fixed times; the module's maps are shared, so each case uses its
 * own ids.
 */
import { expect, test } from "vitest";
import { decideUserMessagePopIn, recordSentUserMessage, renameUserMessage } from "./pop-in";

const decide = (id: string, createdAt: number, now = 100_000) =>
  decideUserMessagePopIn({ id, role: "user", createdAt, now });

test("a message pops in when it was sent from here or is new, and never for its second id", () => {
  recordSentUserMessage("sent");
  // The first call sets a deadline of 110,000, which 109,000 precedes and 111,000 has passed.
  expect([decide("sent", 0), decide("sent", 0, 109_000), decide("sent", 0, 111_000)]).toEqual([
    "intent",
    "replay",
    "none",
  ]);
  // Ages are 3,000, 6,000 and -1,000; fresh means 0 to 5,000.
  expect([decide("a", 97_000), decide("b", 94_000), decide("c", 101_000)]).toEqual(["fresh", "none", "none"]);
  renameUserMessage("temporary", "stored", 100_000);
  expect(decide("stored", 100_000)).toBe("none");
});
