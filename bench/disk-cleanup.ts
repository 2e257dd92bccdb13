/*
 * Finds the longest stall of the host's event loop while it counts its storage and deletes the
 * folders of 500 sessions that no longer exist. The home is filled before the start. Then the same
 * probe records five idle seconds and the cleanup, and each recording gives one sample, its
 * maximum.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { startRiziro } from "../e2e/frame/riziro";
import { storedSessionFiles } from "../e2e/frame/stored-sessions";
import { removeFolder } from "../tools/testing/remove-folder";
import { hostDelaysDuring, withDelayProbe } from "./host-delays";
import type { Measurement } from "./measurement";

const SESSIONS = 1000;
const FILES_OF_EACH = 20;

/** Half of the sessions are gone, and all of their files are still there. */
function makeHome(): string {
  const home = mkdtempSync(path.join(tmpdir(), "riziro-disk-"));
  const ids = Array.from({ length: SESSIONS }, () => randomUUID());
  // Only the second 500 ids are stored as sessions. The folders of the first 500 become the
  // orphans.
  const living = ids.slice(SESSIONS / 2).map((id) => ({ id, title: id }));
  for (const [name, content] of Object.entries(storedSessionFiles(living))) {
    mkdirSync(path.dirname(path.join(home, name)), { recursive: true });
    writeFileSync(path.join(home, name), content);
  }
  for (const id of ids) {
    const folder = path.join(home, ".riziro/agent-workspaces/default/sessions", id);
    mkdirSync(folder, { recursive: true });
    // Each file holds 1,000 characters, which are 3,000 bytes in UTF-8, so the 20,000 files come
    // to about 60 MB.
    for (let file = 0; file < FILES_OF_EACH; file++) writeFileSync(path.join(folder, `${file}.md`), "一行".repeat(500));
  }
  return home;
}

export const diskCleanup: Measurement = {
  title: "统计并清理两万个文件时，主进程最长的停顿",
  bare: "主进程闲着时",
  aim: { atMostMs: 50 },
  async run() {
    const home = makeHome();
    // The probe has to be in the environment from the start, because Node reads its options only
    // then.
    const riziro = await startRiziro({ home, environment: withDelayProbe });
    try {
      const page = await riziro.mainWindow();
      // What the start has left to do is done by then.
      await wait(15_000);
      const idle = await hostDelaysDuring(riziro, () => wait(5000));
      const busy = await hostDelaysDuring(riziro, async () => {
        const { deletedCount } = await page.evaluate(async () => {
          await window.desktopAPI.getStorageStats();
          const options = { categories: ["workspaces"], orphansOnly: true, archivedBeforeDays: 0 };
          return window.desktopAPI.cleanupStorage(options);
        });
        // A cleanup that removes another number of folders has done other work, and its delays
        // would say nothing.
        if (deletedCount !== SESSIONS / 2) throw new Error(`Only ${deletedCount} folders were removed.`);
      });
      return { ours: [Math.max(...busy)], bare: [Math.max(...idle)] };
    } finally {
      // The host ends before its home is removed, so that it cannot write into the folder
      // meanwhile.
      await riziro.end();
      await removeFolder(home);
    }
  },
};
