import { getCurrentTest } from "vitest/suite";

/** For helpers that cannot work everywhere: the test that calls one is passed over there, and says why. */
export function needs(ability: boolean, what: string): void {
  if (!ability) getCurrentTest()?.context.skip(`Here is no ${what}.`);
}
