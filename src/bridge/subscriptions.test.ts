/*
 * Checks who receives a push, depending on who listens and whether the page is still starting.
 * Each test has its own subscriptions, which count as starting until a `load` event and the
 * start-up time have passed. Fake timers separate the turns, since held pushes are handed over by
 * a timer set on subscribing.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSubscriptions, type Subscriptions } from "./subscriptions";

let subscriptions: Subscriptions;

beforeEach(() => {
  vi.useFakeTimers();
  subscriptions = createSubscriptions();
});
afterEach(() => void vi.useRealTimers());

test("what the host says before the page listens reaches everyone who begins in the same turn, in order", () => {
  const [first, second, late] = [vi.fn(), vi.fn(), vi.fn()];
  subscriptions.deliver("menu:close-tab", [1]);
  subscriptions.subscribe("menu:close-tab", first);
  subscriptions.subscribe("menu:close-tab", second);
  // Joins the held push although two listen by now; delivered at once, it would overtake the
  // first.
  subscriptions.deliver("menu:close-tab", [2]);
  vi.runAllTimers();
  subscriptions.subscribe("menu:close-tab", late);
  subscriptions.deliver("menu:close-tab", [3]);
  expect(first.mock.calls).toEqual([[1], [2], [3]]);
  expect(second.mock.calls).toEqual([[1], [2], [3]]);
  expect(late.mock.calls).toEqual([[3]]);
});

test("once the page has started, a push that nobody listens to is gone", () => {
  const callback = vi.fn();
  window.dispatchEvent(new Event("load"));
  // Runs past the start-up time, after which nothing is held.
  vi.runAllTimers();
  subscriptions.deliver("menu:close-tab", []);
  subscriptions.subscribe("menu:close-tab", callback);
  vi.runAllTimers();
  expect(callback).not.toHaveBeenCalled();
});

test("a subscription ends alone, and its failure stays its own", () => {
  const reported = vi.fn();
  vi.stubGlobal("reportError", reported);
  const [ended, other] = [vi.fn(), vi.fn()];
  const failing = () => {
    throw new Error("视图已移除");
  };
  // Subscribed first, so that an error let through would keep the push from `other`.
  subscriptions.subscribe("menu:close-tab", failing);
  const release = subscriptions.subscribe("menu:close-tab", ended);
  subscriptions.subscribe("menu:close-tab", other);
  release();
  release();
  subscriptions.deliver("menu:close-tab", []);
  expect(ended).not.toHaveBeenCalled();
  expect(other).toHaveBeenCalledOnce();
  expect(reported).toHaveBeenCalledOnce();
  vi.unstubAllGlobals();
});
