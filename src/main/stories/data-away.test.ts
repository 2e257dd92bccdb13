/** While somebody else works with the data and does not answer, whatever changes in it was changed by this desktop. */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { createRootOwnership, layoutOf, rootPlaceOf } from "@riziro/storage/root";
import { expect, test } from "vitest";
import { groundBesideCore, trialGround } from "../../../tools/testing/trial-ground";
import { knowsLinks } from "../../../tools/testing/wine";
import { createHost } from "../app";
import type { Ground } from "../ground";
import { until } from "./test-agent-host";
import { provideHome } from "./test-home";

const home = provideHome();

/** By its path, all with which a Core works in the desktop's place. */
function dataIn(root: string): Record<string, string> {
  // Cutting root.length + 1 characters takes off the root and the separator after it, so a file
  // conversations.json directly in the root gets the key "conversations.json", and data can be
  // compared by relative path.
  const files = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = files.map(({ parentPath, name }) => join(parentPath, name).slice(root.length + 1));
  // Keeps just the paths for which rootPlaceOf gives a refusal. Any other file may change while
  // the Core is there without upsetting the comparison.
  const data = paths.filter((path) => rootPlaceOf(path)?.refusal);
  // Base64 makes each file a plain string, whether it is JSON or a database, so that one toEqual
  // compares every byte.
  return Object.fromEntries(data.map((path) => [path, readFileSync(join(root, path), "base64")]));
}

/** A Core that works with the data and answers nobody. */
function haveData(root: string): { end(): void } {
  // This ownership is a second one in the same process, apart from the one in the desktop's
  // ground. The descriptor names this process's own pid, which stays alive as long as the test
  // runs.
  const ownership = createRootOwnership(root);
  ownership.take();
  const descriptor = { version: 1, pid: process.pid, port: 1, token: "t0ken", coreId: "here" };
  writeFileSync(layoutOf(root).localCorePath, JSON.stringify(descriptor));
  return { end: ownership.giveUp };
}

/** All that its start does has been done. */
async function startWhole(ground: Ground) {
  const desktop = createMemoryDesktop({ missing: [["secure-storage", "没有钥匙串"]] });
  const host = createHost({ ground, desktop });
  const done: string[] = [];
  for (const step of host.startup) {
    const { label, run } = step;
    if (step.afterMs) step.afterMs = 0;
    // The steps are wrapped before host.start(), with the old run taken out first. A label is
    // added once its step has resolved, so a step that throws never counts as done.
    step.run = async () => {
      await run();
      done.push(label);
    };
  }
  await host.start();
  const { page } = desktop.windows.all()[0]!;
  page.notify("settings:renderer-ready");
  // Steps of the kind "with-data" are awaited only if the data is ours. Beside a Core they have
  // not run, and waiting for them here would never end.
  const awaited = host.startup.filter(({ kind }) => kind !== "with-data" || ground.ownership.isOurs);
  await until(() => awaited.every(({ label }) => done.includes(label)));
  return { desktop, page, done };
}

async function quit({ application }: ReturnType<typeof createMemoryDesktop>): Promise<void> {
  // Listening comes before quit(), or an end that follows at once would be missed.
  const ended = new Promise<void>((resolve) => application.onEnded(resolve));
  application.quit();
  await ended;
}

test.skipIf(!knowsLinks)(
  "a desktop changes nothing in data that somebody else has, and goes on with it afterwards",
  async () => {
    const root = mkdtempSync(join(home, "away-"));
    const before = await startWhole(trialGround(root));
    await before.page.call("agent:list-workspaces");
    await before.page.call("agent:create-session", "会话");
    await before.page.call("chat:create-conversation", "对话");
    // Due one second after it is made, so the time has passed when the wait of 1000 ms below is
    // over.
    await before.page.call("planning:create-todo", { title: "交周报", dueAt: Date.now() + 1000 });
    await quit(before.desktop);
    const data = dataIn(root);
    // Makes sure that there is something to compare: two empty records would be equal too.
    expect(Object.keys(data)).toEqual(
      expect.arrayContaining(["agent-sessions.json", "conversations.json", "planning.db"]),
    );

    const core = haveData(root);
    const { desktop, page, done } = await startWhole(groundBesideCore(root));
    desktop.presence.travels();
    desktop.presence.happens("resumed");
    await expect(page.call("chat:create-conversation")).rejects.toThrow();
    const reminders = () => page.received("planning:reminder-due").length;
    await new Promise((resolve) => setTimeout(resolve, 1000));
    expect([dataIn(root), reminders()]).toEqual([data, 0]);

    // The Core ends, and this desktop goes on with the data.
    core.end();
    // The wrapped steps still write to done, so this shows a step that was left out at the start
    // being run once the data is free.
    await until(() => done.includes("startPlanningReminderScheduler"));
    await until(() => reminders() === 1);
    expect(await page.call("chat:list-conversations")).toMatchObject([{ title: "对话" }]);
    await quit(desktop);
  },
);

test.skipIf(!knowsLinks)("data that comes back while a desktop quits is not begun with", async () => {
  const root = mkdtempSync(join(home, "away-"));
  const core = haveData(root);
  const ground = groundBesideCore(root);
  const { desktop, done } = await startWhole(ground);
  const before = done.length;
  // Not awaited yet: quit() runs up to its first await, so the application is already quitting
  // when the Core ends in the next line.
  const ended = quit(desktop);
  core.end();
  await ended;
  // Ownership still comes to this desktop. The 300 ms after it give a step time to show itself in
  // done, which must stay as it was.
  await until(() => ground.ownership.isOurs);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(done.slice(before)).toEqual([]);
});
