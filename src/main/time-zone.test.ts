/*
 * Sets TZ to several spellings and checks that nameTimeZone leaves both the expected zone name and
 * the expected clock, read as the hour at the epoch.
 */
import { afterEach, expect, test } from "vitest";
import { nameTimeZone } from "./time-zone";

const atHome = process.env.TZ;
// Assigning undefined to an environment variable would store the text "undefined", so an absent TZ
// is deleted instead.
afterEach(() => {
  if (atHome === undefined) delete process.env.TZ;
  else process.env.TZ = atHome;
});

test.each([
  ["CST-8", "Asia/Shanghai", 8],
  ["/usr/share/zoneinfo/Asia/Shanghai", "Asia/Shanghai", 8],
  ["", "UTC", 0],
  ["CST", "UTC", 0],
  ["Asia/Tokyo", "Asia/Tokyo", 9],
])("a clock that is given as %j has the name %s", (given, zone, hours) => {
  process.env.TZ = given;
  nameTimeZone();
  expect([process.env.TZ, new Date(0).getHours()]).toEqual([zone, hours]);
  expect(Intl.DateTimeFormat().resolvedOptions().timeZone).toBe(zone);
});
