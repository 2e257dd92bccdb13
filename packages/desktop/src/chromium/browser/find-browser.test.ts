/*
 * Lets `findBrowser` search a temporary folder, with the platform, the environment and the
 * person's own browser passed in. Empty files serve as browsers, since a candidate is only checked
 * for being a regular file that may be executed, and is not started.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { findBrowser } from "./find-browser.mjs";

let machine: string;
beforeEach(() => (machine = mkdtempSync(path.join(tmpdir(), "riziro-browsers-"))));
afterEach(() => rmSync(machine, { recursive: true }));

function install(name: string, mode = 0o755): string {
  const file = path.join(machine, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, "", { mode });
  return file;
}

// Their paths are written as no path of Windows is.
const ofOthers = test.skipIf(process.platform === "win32");

ofOthers("prefers a browser that updates itself, wherever it lies on the PATH", () => {
  // Without the right to execute, the name that would come first is passed over.
  install("one/google-chrome", 0o644);
  install("one/chromium");
  const edge = install("two/microsoft-edge");
  // Names are tried before folders, so Edge in the second folder beats Chromium in the first. The
  // relative entry is left out of the search.
  const environment = { PATH: `relative:${machine}/one:${machine}/two` };
  expect(findBrowser({ platform: "linux", environment })).toEqual({ path: edge });
});

ofOthers("on macOS the person keeps their own browser to themselves, where there is another one", () => {
  const of = (name: string) => `Applications/${name}.app/Contents/MacOS/${name}`;
  const find = (own: string) =>
    findBrowser({ platform: "darwin", environment: { HOME: machine }, ownBrowser: () => `/Applications/${own}` }).path;
  const chrome = install(of("Google Chrome"));
  // With a single browser installed there is nothing to choose, and even the person's own is
  // taken.
  expect(find("Google Chrome.app")).toBe(chrome);
  const edge = install(of("Microsoft Edge"));
  // Chrome is found first and gives way only when it is the person's own. For the empty name the
  // last part of the path is `Applications`, which every candidate contains; none is left, and the
  // first one found is taken.
  expect(["Google Chrome.app", "Microsoft Edge.app", "Safari.app", ""].map(find)).toEqual([
    edge,
    chrome,
    chrome,
    chrome,
  ]);
});

test("takes the user's choice or says what is wrong with it", () => {
  const environment = { PATH: machine, RIZIRO_BROWSER: install("mine") };
  expect(findBrowser({ environment })).toEqual({ path: environment.RIZIRO_BROWSER });
  // A choice that cannot be run is reported, and no other browser is searched for.
  environment.RIZIRO_BROWSER = path.join(machine, "gone");
  expect(findBrowser({ environment }).problem).toContain(environment.RIZIRO_BROWSER);
});

test("says what to install when there is none", () => {
  // Without these variables there is no folder to search, whatever the machine has installed.
  expect(findBrowser({ platform: "win32", environment: {} }).problem).toContain("Chrome、Edge 或 Chromium");
});
