import { randomInt } from "node:crypto";
import { expect, test } from "vitest";
import { torture } from "./torture";

/** The first is the same every time; whoever breaks something meets it again. The other one looks further. */
test.each([1, randomInt(2 ** 32)])(
  "what was confirmed survives deaths and full disks, seed %i",
  async (seed) => {
    const { steps, deaths } = await torture({ seed, seconds: 3 });
    expect(deaths).toBeGreaterThan(0);
    expect(steps).toBeGreaterThan(deaths);
  },
  60_000,
);
