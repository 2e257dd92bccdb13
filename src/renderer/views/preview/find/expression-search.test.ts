/*
 * Checks that the time limit covers the search alone. Importing the worker's program registers its
 * listener in this thread, and a stubbed Worker passes messages to and from it.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { findExpression } from "./expression-search";
import "./expression-worker";

const LIMIT_MS = 100;

test("a search ends when it takes too long, and the start of its thread is no part of it", async () => {
  let startsAfterMs = LIMIT_MS * 3;
  let isEndless = false;
  /** The program runs in this thread, and only later. */
  class LateWorker {
    terminate = vi.fn();
    onmessage?: (event: { data: unknown }) => void;
    postMessage(data: unknown): void {
      let saidCount = 0;
      // What the program says through `self.postMessage` arrives here.
      vi.stubGlobal("postMessage", (said: unknown) => {
        // The first message says that the program has begun, and always passes. An endless search
        // is played by holding back the answer after it.
        if (saidCount++ === 0 || !isEndless) this.onmessage?.({ data: said });
      });
      setTimeout(() => window.dispatchEvent(new MessageEvent("message", { data })), startsAfterMs);
    }
  }
  vi.stubGlobal("Worker", LateWorker);
  onTestFinished(() => void vi.unstubAllGlobals());
  const options = { caseSensitive: false, wholeWord: false, regex: true };
  const find = () => findExpression({ query: "货.", options, texts: ["货款"] }, new AbortController().signal, LIMIT_MS);

  // The start takes 300 ms against a limit of 100, and the search still succeeds.
  expect(await find()).toEqual([[[0, 2]]]);
  [startsAfterMs, isEndless] = [0, true];
  await expect(find()).rejects.toThrow("表达式太费时");
});
