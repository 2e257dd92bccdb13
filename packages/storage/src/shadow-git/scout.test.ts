/*
 * Tests the scout alone, with the test itself playing the walk through begin, confirms and end,
 * and then behind a repository thread that captures a whole project. Both tests take a fresh
 * folder and a built program from setUp. The scout works in its own time, so the first test asks
 * until it answers.
 */
import { lstatSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { findProgram } from "@riziro/desktop/processes";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { buildShadowThread } from "../../../../tools/testing/shadow-thread";
import { createScout } from "./scout";
import { startShadowThread } from "./thread";

/**
 * More than the 4000 unknown files at which end starts a thread. The scout goes from the back, so
 * it looks at "4099" first.
 */
const names = Array.from({ length: 4100 }, (_, index) => `${index}`);

async function setUp() {
  const home = realpathSync(mkdtempSync(join(tmpdir(), "riziro-scout-")));
  onTestFinished(() => removeFolder(home));
  const rootPath = join(home, "project");
  mkdirSync(rootPath);
  const write = (name: string, text: string) => writeFileSync(join(rootPath, name), text);
  return { home, rootPath, write, program: await buildShadowThread(home) };
}

test("a scout confirms what it has seen since the walk began, and nothing older", async () => {
  const { rootPath, write, program } = await setUp();
  const last = names.at(-1)!;
  // The sha can stay empty because identityOf leaves it out of the comparison.
  const known = () => {
    const { size, mtimeMs, ctimeMs, ino, mode } = lstatSync(join(rootPath, last));
    return { size, mtimeMs, ctimeMs, ino, mode: mode & 0o777, sha: "" };
  };
  write(last, "old");
  const before = known();
  const scout = createScout(program, rootPath);
  scout.begin();
  for (const name of names) scout.confirms(name, undefined);
  scout.end(names);
  const confirmsSoon = async (file: typeof before) => {
    // Asking for the last file moves the walk's place to 4099, and the scout looks only beyond
    // that place. The second begin sets it back to -1, so the scout has 20 ms to get there.
    scout.begin();
    const atOnce = scout.confirms(last, file);
    scout.begin();
    await setTimeout(20);
    return atOnce || scout.confirms(last, file);
  };
  await vi.waitFor(async () => expect(await confirmsSoon(before)).toBe(true), 20_000);
  write(last, "new");
  expect(await confirmsSoon(before)).toBe(false);
  await vi.waitFor(async () => expect(await confirmsSoon(known())).toBe(true), 20_000);
});

test("captures of a large project find each change", async () => {
  const { home, rootPath, write, program } = await setUp();
  for (const name of names) write(name, "old");
  const setup = { gitPath: findProgram("git")!, shadowDir: home, workspaceId: "w" };
  const thread = await startShadowThread(program, setup);
  // Hooks run last first, so the thread ends before setUp's hook removes its folder.
  onTestFinished(thread.end);
  const changed = async () => {
    const { changes } = await thread.call("capture", "turn-after", [{ rootId: "w", rootPath, kind: "project" }]);
    return changes.map(({ path, after }) => `${path} ${after ? "is there" : "is gone"}`);
  };
  await changed();
  for (const name of ["0", "2000", "4099"]) {
    // By now there is a scout.
    await setTimeout(200);
    // As long as "old", so the size cannot give the change away.
    write(name, "new");
    expect(await changed()).toEqual([`${name} is there`]);
    rmSync(join(rootPath, name));
    write(`${name} too`, "new");
    expect(await changed()).toEqual([`${name} is gone`, `${name} too is there`]);
  }
});
