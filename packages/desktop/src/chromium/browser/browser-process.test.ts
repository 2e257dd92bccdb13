/*
 * Starts the machine's real browser, headless, by way of shell scripts that imitate awkward ways
 * to start and end. `startBy` writes a script to a temporary folder, with the profile beside it,
 * and gives it to `startBrowser` as the program. The tests then look at the pipe, at `ended` or at
 * how the start fails.
 */
import { chmod, mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { startBrowser } from "./browser-process";
import { findBrowser } from "./find-browser.mjs";

const real = `"${findBrowser().path}" "$@"`;

/** Starts the machine's browser by way of this shell script. */
async function startBy(script: string) {
  const folder = await mkdtemp(path.join(tmpdir(), "riziro-browser-"));
  onTestFinished(() => removeFolder(folder));
  const program = path.join(folder, "browser");
  await writeFile(program, `#!/bin/sh\n${script}\n`);
  await chmod(program, 0o755);
  const profileDirectory = path.join(folder, "profile");
  return startBrowser(program, { profileDirectory, proxyAddress: "127.0.0.1:9", isHeadless: true });
}

test.skipIf(process.platform === "win32")(
  "a browser that starts itself anew after its update is started once more, with our pipe",
  async () => {
    // The first run leaves a mark, closes descriptors 3 and 4 for the browser, which are our pipe,
    // and exits with 0 before any answer. That leads to a second launch, which finds the mark and
    // keeps the pipe.
    const anew = `: > "$0.updated"; ${real} 3<&- 4>&- & sleep 2; exit 0`;
    const browser = await startBy(`[ -e "$0.updated" ] || { ${anew}; }\nexec ${real}`);
    expect(await browser.pipe.send("Browser.getVersion")).toHaveProperty("product");
    await browser.end();
  },
);

test.skipIf(process.platform === "win32")("one that still writes down what it remembers is left to it", async () => {
  // The shell outlives its browser by four seconds, within the twenty that `end` allows, so it
  // exits with 0 by itself.
  const browser = await startBy(`${real}; sleep 4; exit 0`);
  await browser.end();
  expect(await browser.ended).toBe(true);
});

test.skipIf(process.platform === "win32")(
  "one that is forbidden to answer is not waited for, however much it says",
  async () => {
    // Nearly 4,000 characters of numbers follow the sentence, while only the last 1,000 are kept:
    // it must be noticed before the cut.
    const said = `DevTools remote debugging is disallowed by the system admin.`;
    await expect(startBy(`{ echo "${said}"; seq 999; } > "$0.said"; cat "$0.said" >&2; exec sleep 30`)).rejects.toThrow(
      "RemoteDebuggingAllowed",
    );
  },
);
