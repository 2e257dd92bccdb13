import { spawn, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openInstallation, type VersionChoice } from "@riziro/session-store/installation";
import { build } from "esbuild";
import { afterAll, beforeEach, expect, test } from "vitest";
import { starterBundle } from "../../../tools/build/bundles.mjs";

const folder = mkdtempSync(join(tmpdir(), "riziro-starter-"));
const starter = join(folder, "starter.mjs");
const installation = openInstallation(folder);
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** What a version does, after it has said its number. */
function install(version: string, program = "", dataFormat = 1): void {
  const place = installation.folderOf(version);
  rmSync(place, { recursive: true, force: true });
  for (const each of ["bin", "dist/main"]) mkdirSync(join(place, each), { recursive: true });
  symlinkSync(process.execPath, join(place, "bin/node"));
  writeFileSync(join(place, "release.json"), JSON.stringify({ dataFormat }));
  writeFileSync(join(place, "dist/main/index.js"), `console.log("${version}", ...process.argv.slice(2));\n${program}`);
}

const showsItsWindow = (choice: VersionChoice) =>
  `require("node:fs").writeFileSync(${JSON.stringify(join(folder, "version.json"))}, ${JSON.stringify(JSON.stringify(choice))});`;

function start(...args: string[]): { child: ChildProcess; output: Promise<string> } {
  const child = spawn(process.execPath, [starter, ...args], { stdio: ["ignore", "pipe", "ignore"] });
  let text = "";
  child.stdout.setEncoding("utf8").on("data", (piece: string) => (text += piece));
  return { child, output: once(child, "close").then(() => text.trim().replaceAll("\n", ", ")) };
}

beforeEach(async () => {
  await build({ ...starterBundle(), outfile: starter });
  install("1.0.0");
  installation.choose({ current: "1.0.0", next: "1.1.0" });
});

test("a version that shows its window stays; one that does not gives way at once", async () => {
  install("1.1.0", showsItsWindow({ current: "1.1.0", previous: "1.0.0" }));
  expect(await start("file.riziro-share").output).toBe("1.1.0 file.riziro-share");
  expect(await start().output).toBe("1.1.0");

  install("1.2.0", "process.exit(1)");
  installation.choose({ current: "1.1.0", next: "1.2.0" });
  expect(await start().output).toBe("1.2.0, 1.1.0");
});

test("after a kill in the middle the old version starts, and one that was quit at once is tried again", async () => {
  install("1.1.0", "setTimeout(() => {}, 3000)");
  const { child } = start();
  await once(child.stdout!, "data");
  const ended = once(child, "exit");
  child.kill("SIGKILL");
  await ended;
  expect(installation.choice()).toEqual({ current: "1.0.0", failed: "1.1.0" });
  expect(await start().output).toBe("1.0.0");

  install("1.1.0");
  installation.choose({ current: "1.0.0", next: "1.1.0" });
  expect([await start().output, await start().output]).toEqual(["1.1.0", "1.1.0"]);
});

test("the person can go back to the version before, if that can read the data", async () => {
  install("1.1.0");
  installation.choose({ current: "1.1.0", previous: "1.0.0" });
  expect(await start("--previous").output).toBe("已返回 v1.0.0。, 1.0.0");
  install("1.1.0", "", 2);
  installation.choose({ current: "1.1.0", previous: "1.0.0" });
  expect(await start("--previous").output).toBe("");
  expect(installation.choice().current).toBe("1.1.0");
});
