/*
 * Hands `writersSince` made-up turns on one file and checks which sessions it names for a given
 * commit, where `turn` pairs neighbouring contents into steps and null means that the file is
 * absent.
 */
import { expect, test } from "vitest";
import type { TurnAttribution } from "./records";
import { writersSince } from "./writers";

const version = (sha: string | null) => (sha === null ? null : { sha, mode: 0o644 });
/** A turn that ended at this time, and took the file from one content to the next. */
const turn = (sessionId: string, endedAt: number, ...contents: (string | null)[]) =>
  ({
    sessionId,
    endedAt,
    changes: [
      {
        absolutePath: "/a.md",
        attribution: "confirmed",
        steps: contents.slice(1).map((after, at) => ({ before: version(contents[at]!), after: version(after) })),
      },
    ],
  }) as unknown as TurnAttribution;

// With "2" committed and a single turn 1→2→3, the last step that starts from "2" has index 1, so
// that step still counts. With 1→2 alone the start moves past index 0 and nobody is left.
test.each([
  ["nobody", { sha: "1", at: 5 }, [], []],
  ["two agents, since the commit", { sha: "1", at: 5 }, [turn("a", 6, "1", "2"), turn("b", 7, "2", "3")], ["a", "b"]],
  ["only who came after the commit", { sha: "2", at: 5 }, [turn("a", 4, "1", "2"), turn("b", 7, "2", "3")], ["b"]],
  ["not who has committed it in the same turn", { sha: "2", at: 5 }, [turn("a", 6, "1", "2")], []],
  ["who went on after that", { sha: "2", at: 5 }, [turn("a", 6, "1", "2", "3")], ["a"]],
  ["who has removed it", { sha: "1", at: 5 }, [turn("a", 6, "1", null)], ["a"]],
  ["everybody, when no commit has it", {}, [turn("a", 1, null, "1"), turn("b", 2, "1", "2")], ["a", "b"]],
])("whose work is not committed: %s", (_, committed, turns, writers) => {
  expect(writersSince(committed, "/a.md", turns)).toEqual(writers);
});
