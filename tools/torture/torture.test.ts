import { randomInt } from "node:crypto";
import { expect, test } from "vitest";
import { knowsLinks, slowness } from "../testing/wine";
import { torturePlugins } from "./plugins";
import { torture } from "./torture";
import { tortureTravel } from "./travel";
import { tortureWayBack } from "./way-back";

/** The first is the same every time; whoever breaks something meets it again. The other one looks further. */
test.each([1, randomInt(2 ** 32)])(
  "what was confirmed survives deaths and full disks, seed %i",
  async (seed) => {
    const { steps, deaths } = await torture({ seed, seconds: 3 });
    expect(steps).toBeGreaterThan(deaths);
  },
  60_000 * slowness,
);

test("files come back whole after deaths in captures and restores", async () => {
  const { cutCaptures, cutRestores } = await tortureWayBack({ seed: 1, seconds: 0 });
  expect([cutCaptures, cutRestores]).not.toContain(0);
});

// The program is built from the packages of the project, which are links.
test.runIf(knowsLinks)("a backup that is cut off on its way goes on, and doubles nothing", async () => {
  expect((await tortureTravel({ seed: 1, seconds: 0 })).cutImports).toBe(1);
});

test("a plugin is whole after each death, and may do no more than before", () => {
  expect(torturePlugins(5).deaths).toBeGreaterThan(3);
});
