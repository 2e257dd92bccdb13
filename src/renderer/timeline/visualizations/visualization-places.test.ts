/*
 * Checks placesOf with a record at its second revision and a single tool step whose result names
 * the first or the second. placeAfter builds the step and returns the only place, so each case
 * varies just the result, the cut message or the record.
 */
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { VisualizationRecord } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import type { TurnStep } from "../agent/model/turn-steps";
import { placesOf } from "./visualization-places";

const now = {
  id: "chart",
  sessionId: "s",
  revision: "r2",
  recordVersion: 2,
  title: "新",
  summary: "",
  toolCallId: "c",
};
const record = { ...now, format: "chart" } as VisualizationRecord;
/**
 * The indent matters: placesOf finds a cut result by "id": "chart" with a space after the colon,
 * which compact JSON lacks.
 */
const wordOn = (visualization: object) => JSON.stringify({ visualization }, null, 2);

function placeAfter(result: string, cutResult?: SDKMessage, shown = record) {
  const call = { id: "c", toolName: "present_visualization", result };
  const [place] = placesOf([shown], [{ type: "tool", call, steps: [], cutResult } as unknown as TurnStep]);
  return place!;
}

test("a turn shows the revision that it has drawn, and fetches the word on it when that was cut", () => {
  const first = wordOn({ ...now, revision: "r1", recordVersion: 1, title: "旧" });
  expect(placeAfter(first)).toMatchObject({ record: { revision: "r1", title: "旧" } });
  expect(placeAfter(wordOn(now))).toMatchObject({ record: { revision: "r2" } });
  const cutResult = { _isAbridged: true } as SDKMessage;
  // The first 60 characters end in the sessionId line, so the id is there but the text no longer
  // parses.
  expect(placeAfter(first.slice(0, 60), cutResult)).toMatchObject({ cutResult });
  // What is lost can only be shown as it is now.
  expect(placeAfter(first.slice(0, 60), { ...cutResult, _unresolvedBlobs: [] })).toMatchObject({ record });
});

test("what a Core's agent has drawn is found under the name that this desktop gives its session", () => {
  // The result says "s", the record "core:studio:s"; the place takes its revision from the result
  // and keeps the record's name.
  const shown = { ...record, sessionId: "core:studio:s" };
  const first = wordOn({ ...now, revision: "r1", recordVersion: 1 });
  expect(placeAfter(first, undefined, shown)).toMatchObject({
    isGone: false,
    record: { revision: "r1", sessionId: "core:studio:s" },
  });
});
