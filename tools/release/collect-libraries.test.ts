/*
 * Checks against the libraries installed here that licensesWithin gives react with its terms and
 * leaves undici out.
 */
import { expect, test } from "vitest";
import { licensesWithin } from "./collect-libraries";

test("the terms of what the build has taken in go along, and those of other libraries lie beside them", () => {
  const licenses = licensesWithin();
  expect(licenses).toMatch(/^## react \S+ \(MIT\)\n\n[^#]*Permission is hereby granted/m);
  expect(licenses).not.toMatch(/^## undici /m);
});
