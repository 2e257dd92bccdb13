/*
 * Runs readWorkAreas against a made-up session, once for a browser that lists all displays and
 * once for one that does not know the command. The expression meant for the page is really
 * evaluated, with `screen` put into its context.
 */
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import type { DevToolsSession } from "../../devtools";
import { readWorkAreas } from "./work-areas";

const left = { availLeft: -1280, availTop: 0, availWidth: 1280, availHeight: 1024 };
const primary = { availLeft: 0, availTop: 30, availWidth: 1920, availHeight: 1050 };

/** A page on the left display of two, in a browser that knows these commands. */
function page(known: Record<string, unknown>): DevToolsSession {
  const answers: Record<string, (parameters: { expression: string }) => unknown> = {
    "Emulation.getScreenInfos": () => known.screens,
    "Runtime.evaluate": ({ expression }) => ({ result: { value: runInNewContext(expression, { screen: left }) } }),
  };
  const send = async (name: string, parameters: { expression: string }) => {
    const answer = answers[name]!(parameters);
    // Without known.screens the answer is undefined and the call rejects, which sends
    // readWorkAreas on to Runtime.evaluate.
    if (!answer) throw new Error(`${name}: '${name}' wasn't found`);
    return answer;
  };
  return { send } as unknown as DevToolsSession;
}

test("all displays, the primary one first; in older browsers the one that the page is on", async () => {
  const areas = [
    { x: 0, y: 30, width: 1920, height: 1050 },
    { x: -1280, y: 0, width: 1280, height: 1024 },
  ];
  // The primary display comes second here, so the expected order arises only by sorting.
  const screenInfos = [
    { ...left, isPrimary: false },
    { ...primary, isPrimary: true },
  ];
  expect(await readWorkAreas(page({ screens: { screenInfos } }))).toEqual(areas);
  expect(await readWorkAreas(page({}))).toEqual([areas[1]]);
});
