/*
 * Checks a value that is to be kept as view state and returns a copy made through JSON. The outer
 * shape is tested first, then each nested value, then the size in UTF-8 bytes; the first breach
 * throws.
 */
import { standalone } from "@riziro/shared";
import type { ViewState } from "@riziro/shared/charts";

/** A copy of what a visualization wants to be remembered. Frames run it too. */
export const validateVisualizationState = standalone(function validateVisualizationState(
  value: unknown,
  mostBytes = 16384,
): ViewState {
  const isBare = (each: object) => [Object.prototype, null].includes(Object.getPrototypeOf(each) as object | null);
  function visit(each: unknown): void {
    // Number.isFinite is false for whatever is not a number, so NaN, Infinity, undefined and
    // functions all go on to the throw below.
    if (each === null || typeof each === "string" || typeof each === "boolean" || Number.isFinite(each)) return;
    if (typeof each !== "object" || !(Array.isArray(each) || isBare(each))) {
      throw new Error("Visualization state is not JSON serializable");
    }
    // Holes in a list are values that are missing.
    for (const inner of Array.isArray(each) ? Array.from(each) : Object.values(each)) visit(inner);
  }
  if (typeof value !== "object" || value === null || Array.isArray(value) || !isBare(value)) {
    throw new Error("Visualization state must be an object");
  }
  visit(value);
  const text = JSON.stringify(value);
  if (new TextEncoder().encode(text).length > mostBytes) {
    throw new Error(`Visualization state exceeds ${mostBytes} bytes`);
  }
  return JSON.parse(text) as ViewState;
});
