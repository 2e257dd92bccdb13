/*
 * Checks which typed texts become a number and which are answered with a problem, for a field that
 * already holds 7 and takes at most 10000.
 */
import { expect, test } from "vitest";
import { readNumber } from "./read-number";

const whole = { most: 10_000, unit: "美元" };
const decimal = { ...whole, hasDecimals: true };
const fromOne = { ...whole, least: 1 };

// An undefined value means that there is nothing new to store: 7 typed over 7 gives it too.
test.each([
  ["0.25", decimal, 0.25],
  ["０。２５ 美元", decimal, 0.25],
  [".5", decimal, 0.5],
  ["１０", whole, 10],
  ["1,500", whole, 1500],
  ["7", whole, undefined],
  ["", whole, 0],
  // Nobody can mean 0 there, so the former number comes back.
  ["", fromOne, undefined],
])("%j typed over 7 (%o) is stored as %s", (typed, range, value) =>
  expect(readNumber(typed, 7, range)).toEqual({ value }),
);

test.each([
  ["1,5", decimal],
  ["1e2", decimal],
  ["-1", decimal],
  ["十", whole],
  ["2.5", whole],
  ["10001", whole],
  ["0", fromOne],
])("%j (%o) is not taken for another number", (typed, range) =>
  expect(readNumber(typed, 7, range)).toEqual({ problem: expect.stringContaining("10000") as string }),
);
