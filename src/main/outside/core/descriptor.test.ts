/*
 * Checks that descriptor text comes back as the same value when each field is in range, and as
 * undefined when a field is off or the JSON breaks.
 */
import { expect, test } from "vitest";
import { parseCoreDescriptor } from "./descriptor";

const whole = { version: 1, pid: 7, port: 4030, token: "t", coreId: "studio" };

test.each([
  [whole, true],
  [{ ...whole, version: 2 }, false],
  [{ ...whole, pid: 0 }, false],
  [{ ...whole, port: 65_536 }, false],
  [{ ...whole, port: "4030; rm" }, false],
  [{ ...whole, token: "" }, false],
  [[], false],
])("%j describes a Core: %s", (value, isOne) => {
  expect(parseCoreDescriptor(JSON.stringify(value))).toEqual(isOne ? value : undefined);
  expect(parseCoreDescriptor("{")).toBeUndefined();
});
