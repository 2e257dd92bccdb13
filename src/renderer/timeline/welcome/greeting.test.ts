/*
 * Checks the hours on both sides of each change of greeting.
 */
import { expect, test } from "vitest";
import { greetingForHour } from "./greeting";

test("the greeting changes at six, at noon and at six again", () => {
  expect([5, 6, 11, 12, 17, 18].map(greetingForHour).join()).toBe("夜深了,早上好,早上好,下午好,下午好,晚上好");
});
