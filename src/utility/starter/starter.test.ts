/*
 * Runs the bundled starter as a real process on an installation in a temporary folder, with tiny
 * programs in the place of released versions. A test installs versions, sets the choice, starts
 * the starter once or several times and compares what was printed. Since a version prints its
 * number first, the output shows which versions ran and in what order. The folder and the choice
 * in it are shared by the tests, so these must run one after another, and the choice is set anew
 * before each.
 */
import { spawn, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { linkOrCopy, openInstallation, type TrialNews } from "@riziro/storage/installation";
import { buildSync } from "esbuild";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { starterBundle } from "../../../tools/build/bundles.mjs";

const isWindows = process.platform === "win32";
const folder = mkdtempSync(join(tmpdir(), "riziro-starter-"));
/**
 * The starter takes its own folder for the installation, so the bundle must lie at the top of the
 * folder that `installation` opens.
 */
const starter = join(folder, "starter.mjs");
const installation = openInstallation(folder);
afterAll(() => removeFolder(folder));

/** What a version does, after it has said its number. */
function install(version: string, program = "", dataFormat = 1): void {
  // Installing a number again replaces its program and data format but keeps its node. With an
  // empty `program` a version ends with code 0 and tells the starter nothing.
  const place = installation.folderOf(version);
  for (const each of ["bin", "dist/main"]) mkdirSync(join(place, each), { recursive: true });
  const node = join(place, "bin", isWindows ? "node.exe" : "node");
  // One that has just ended may still be held, and Windows removes no second name of a program that runs.
  if (!existsSync(node)) (isWindows ? copyFileSync : linkOrCopy)(process.execPath, node);
  writeFileSync(join(place, "release.json"), JSON.stringify({ dataFormat }));
  writeFileSync(join(place, "dist/main/index.js"), `console.log("${version}", ...process.argv.slice(2));\n${program}`);
}

/** As `tellStarter` does, without the disk: it may be full. */
const tells = (news: TrialNews) => `process.send?.("${news}", () => process.disconnect());`;

/** As the host does once it has the data folder. */
const beginsTrial = `require("node:fs").writeFileSync(${JSON.stringify(join(folder, "version.json"))}, '{"current":"1.0.0","failed":"1.1.0"}');`;

/**
 * The version inherits the starter's streams, so its output arrives in the same pipe. "close"
 * comes when nobody holds that pipe any more, "exit" could come before the last text. What goes to
 * stderr is dropped, so refusals and errors don't show in `output`.
 */
function start(...args: string[]): { child: ChildProcess; output: Promise<string> } {
  const child = spawn(process.execPath, [starter, ...args], { stdio: ["pipe", "pipe", "ignore"] });
  let text = "";
  child.stdout.setEncoding("utf8").on("data", (piece: string) => (text += piece));
  return { child, output: once(child, "close").then(() => text.trim().replaceAll("\n", ", ")) };
}

buildSync({ ...starterBundle(), outfile: starter });
beforeEach(() => {
  install("1.0.0");
  installation.choose({ current: "1.0.0", next: "1.1.0" });
});

test("a version that shows its window stays, also when it ends badly later; one that does not gives way at once", async () => {
  // News has come, so the starter ends with the version's own code 3 and does not fall back to
  // 1.0.0.
  install("1.1.0", `${tells("window-seen")} process.exitCode = 3;`);
  const { child, output } = start("file.riziro-share");
  expect(await output).toBe("1.1.0 file.riziro-share");
  expect(child.exitCode).toBe(3);

  install("1.2.0", "process.exit(1)");
  installation.choose({ current: "1.1.0", next: "1.2.0" });
  expect(await start().output).toBe("1.2.0, 1.1.0");
});

test("after a kill in the middle the old version starts", async () => {
  install("1.1.0", `${beginsTrial} setTimeout(() => {}, 3000);`);
  const { child } = start();
  // The kill must not come before the trial is on disk, or the next start would try 1.1.0 again.
  await vi.waitFor(() => expect(installation.choice().failed).toBe("1.1.0"));
  // Waits for "exit", as the version outlives its starter for up to three seconds and keeps the
  // output open.
  const ended = once(child, "exit");
  child.kill("SIGKILL");
  await ended;
  expect(installation.choice()).toEqual({ current: "1.0.0", failed: "1.1.0" });
  expect(await start().output).toBe("1.0.0");
});

test("one that was closed before anybody saw it is tried once more; one that found another running does not count", async () => {
  // Any news ends the starter before it touches the choice, so 1.1.0 is still next after three
  // rounds.
  install("1.1.0", tells("handed-over"));
  for (const _ of "123") expect(await start().output).toBe("1.1.0");
  // Now it ends with code 0 and no news. The first start notes `isLastTry`, the second counts as
  // the failure, and the third runs 1.0.0.
  install("1.1.0");
  expect([await start().output, await start().output, await start().output]).toEqual(["1.1.0", "1.1.0", "1.0.0"]);
});

test.skipIf(isWindows)("where the disk takes nothing, the old version starts all the same", async () => {
  install("1.1.0", "process.exit(1)");
  // With a file limit of zero, writing to a file fails while pipes still work. Signal 25 is
  // ignored, so that the write gives an error and does not kill the process; `exec` hands both
  // settings on to the starter.
  const fullDisk = spawn("sh", ["-c", 'trap "" 25; ulimit -f 0; exec "$0" "$1"', process.execPath, starter]);
  let text = "";
  fullDisk.stdout.on("data", (piece) => (text += String(piece)));
  await once(fullDisk, "close");
  expect(text).toBe("1.1.0\n1.0.0\n");
});

test("the person can go back to the version before, if that can read the data", async () => {
  install("1.1.0");
  installation.choose({ current: "1.1.0", previous: "1.0.0" });
  expect(await start("--previous").output).toMatch(/^已返回 v1\.0\.0.*, 1\.0\.0$/);
  // Format 1 of version 1.0.0 is now lower than format 2 of 1.1.0, so going back is refused:
  // nothing is started and the choice stays.
  install("1.1.0", "", 2);
  installation.choose({ current: "1.1.0", previous: "1.0.0" });
  expect(await start("--previous").output).toBe("");
  expect(installation.choice().current).toBe("1.1.0");
});

test.each([
  ["has shown its window", tells("window-seen")],
  ["is still on trial", ""],
])("going back holds when the new version, which %s, ends after it", async (_, program) => {
  install("1.1.0", `${beginsTrial} ${program} process.stdin.once("data", () => process.exit(0));`);
  const { child, output } = start();
  await vi.waitFor(() => expect(installation.choice().failed).toBe("1.1.0"));
  // A second starter changes the choice while the first still waits for 1.1.0. When that ends, the
  // first must not write its older choice over the new one.
  expect(await start("--previous").output).toMatch(/1\.0\.0$/);
  child.stdin!.write("end");
  await output;
  expect(await start().output).toBe("1.0.0");
});
