import { AsyncLocalStorage } from "node:async_hooks";
import type { TestContext } from "vitest";

/** Of tests that run side by side, the runner itself only knows which began last. */
export const runningTest = new AsyncLocalStorage<TestContext>();

/** For helpers that cannot work everywhere: the test that calls one is passed over there, and says why. */
export function needs(ability: boolean, what: string): void {
  if (!ability) runningTest.getStore()?.skip(`Here is no ${what}.`);
}
