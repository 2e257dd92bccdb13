/*
 * Checks how the choice of versions is written down when a new version confirms itself and when
 * the person goes back. The helper start makes a folder with two versions, sets the choice that a
 * test begins with and builds the updates with ports that do nothing, unless the test gives its
 * own. Requests from windows are played by calling the registered handlers by name. What counts in
 * the end is the choice that the installation holds.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DesktopRuntime, PageRequest } from "@riziro/desktop";
import { openInstallation, type VersionChoice } from "@riziro/storage/installation";
import { expect, onTestFinished, test, vi } from "vitest";
import { createUpdates, type UpdatesPorts } from "./index";

// The test itself runs beside another process, and must not part from it.
vi.mock("@riziro/storage/installation", async (original) => ({
  ...(await original<object>()),
  tellStarter: async () => {},
}));

/** v1.1.0 runs, beside the one before. */
function start(choice: VersionChoice, ports: Partial<UpdatesPorts> = {}) {
  const folder = mkdtempSync(join(tmpdir(), "riziro-updates-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const version of ["1.0.0", "1.1.0"]) {
    const release = { version, platform: "any", date: "", notes: "", dataFormat: 1, parts: [] };
    mkdirSync(join(folder, "versions", version), { recursive: true });
    // Both versions need a release file, and without parts there is nothing else to lay out.
    writeFileSync(join(folder, "versions", version, "release.json"), JSON.stringify(release));
  }
  const installation = openInstallation(folder);
  installation.choose(choice);
  const handlers = new Map<string, (request: PageRequest) => Promise<void>>();
  const feeds = { domestic: "", "domestic-fallback": "", public: "" };
  const updates = createUpdates({
    version: "1.1.0",
    builtDirectory: "",
    installation,
    addresses: {
      edition: "oss",
      updateFeeds: feeds,
      releasePage: "",
      releaseService: "",
      repository: { api: "", owner: "", name: "" },
    },
    http: { send: () => Promise.reject(new Error("offline")) },
    messages: {
      // Keeps the handlers, so that a test can call them without a window.
      handle: (name: string, answer: never) => void handlers.set(name, answer),
      sendToAll: () => {},
    } as unknown as DesktopRuntime["messages"],
    environment: {},
    mayStopWork: async () => true,
    quit: async () => {},
    isEnding: () => false,
    isPageBroken: () => false,
    recordEvent: () => {},
    ...ports,
  });
  updates.registerHandlers();
  const ask = (name: string) => handlers.get(name)!({} as PageRequest);
  return { installation, updates, ask };
}

test("a version that could not note that it works, since the disk was full, does so at the end", async () => {
  // The running version is the one marked as failed, and it stays so until it has confirmed that
  // it works.
  const { installation, updates } = start({ current: "1.0.0", failed: "1.1.0" });
  const full = vi.spyOn(installation, "choose").mockImplementation(() => {
    throw new Error("ENOSPC");
  });
  await expect(updates.confirm()).rejects.toThrow("ENOSPC");
  // Writing works again before close is called, which then makes up for the failed note.
  full.mockRestore();
  updates.close();
  expect(installation.choice()).toEqual({ current: "1.1.0", previous: "1.0.0" });
});

test("two windows that want another version get one restart, and whoever starts Riziro meanwhile gets that version", async () => {
  // The name started is set on the next line, which is early enough, as quit runs only after a
  // request.
  const quit = vi.fn(async () => started.updates.switchOver());
  const started = start({ current: "1.1.0", previous: "1.0.0" }, { quit });
  const answers = await Promise.allSettled([started.ask("updater:go-back"), started.ask("updater:go-back")]);
  expect(answers.map(({ status }) => status)).toEqual(["rejected", "rejected"]); // This application stays.
  expect(quit).toHaveBeenCalledOnce();
  // The version gone back from is also kept as left, which is what makes an automatic check pass
  // it over.
  expect(started.installation.choice()).toEqual({ current: "1.0.0", previous: "1.1.0", left: "1.1.0" });
});
