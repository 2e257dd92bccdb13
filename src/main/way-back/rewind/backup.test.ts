import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync } from "node:fs";
import { renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join, sep } from "node:path";
import { createRewindStore } from "@riziro/storage/rewind";
import type { RewindPlan, RewindPlanItem } from "@riziro/shared/messages";
import { expect, onTestFinished, test, vi } from "vitest";
import { backUp, preparePutBack, withAfterRevisions } from "./backup";
import { currentRevision } from "./file-port";
import type { RewindPorts } from "./ports";
import type { Recovery } from "./recovery-records";
import type { SessionView } from "./session-view";

/** Every disk finds a file under any spelling of its name, as those of Windows and macOS do. */
vi.mock("node:fs/promises", async (original) => {
  const disk = await original<typeof import("node:fs/promises")>();
  async function found(path: string): Promise<string> {
    const names = await disk.readdir(dirname(path)).catch(() => []);
    return join(
      dirname(path),
      names.find((name) => name.toLowerCase() === basename(path).toLowerCase()) ?? basename(path),
    );
  }
  return {
    ...disk,
    lstat: async (path: string) => disk.lstat(await found(path)),
    readFile: async (path: string) => disk.readFile(await found(path)),
    rm: async (path: string, options: object) => disk.rm(await found(path), options),
  };
});

test("a rewind cannot be undone when it has replaced something else than was saved", () => {
  const place = { rootPath: tmpdir() + sep, relativePath: crypto.randomUUID() };
  const before = { kind: "file", sha256: "saved", mode: 420 };
  const recovery = { metadata: { fileActions: [{ ...place, before }] } } as Recovery;
  const item = { path: place.rootPath + place.relativePath, relativePath: place.relativePath, action: "delete" };
  const after = (currentRevision: string) =>
    withAfterRevisions(recovery, [{ ...item, currentRevision, afterRevision: "absent" } as RewindPlanItem]);
  expect(after("saved:420")).toMatchObject([{ afterRevision: "absent" }]);
  expect(after("later:420")).toBeUndefined();
});

test("where the disk ignores case, an undo gives a file its name back that differs only in that", async () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "riziro-any-case-")));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [root, store] = [join(folder, "project"), createRewindStore({ rewindDir: join(folder, "rewind") }, "s")];
  const [now, former] = ["README.md", "Readme.md"].map((name) => join(root, name)) as [string, string];
  mkdirSync(root);
  writeFileSync(now, "text");
  const revision = await currentRevision({ rootPath: root, relativePath: "README.md" });
  const files = [
    { path: now, relativePath: "README.md", action: "delete", currentRevision: revision, afterRevision: "absent" },
    { path: former, relativePath: "Readme.md", action: "restore", currentRevision: "absent", afterRevision: revision },
  ] as RewindPlanItem[];
  const ports = {
    sessions: { foldersOf: () => ({}) },
    captures: { attributionsOf: () => Promise.resolve([]) },
    notePersonsWork() {},
  } as unknown as RewindPorts;
  const plan = { files, capability: { supportsUndo: true } } as RewindPlan;
  const saved = await backUp(ports, store, { record: { id: "s" } } as SessionView, plan, "window");

  renameSync(now, former);
  const fileActions = withAfterRevisions(saved, files);
  const recovery = { ...saved, metadata: { ...saved.metadata, fileActions } };
  await (
    await preparePutBack(ports, store, recovery, { isFilesOnly: true })
  )();
  expect(readdirSync(root)).toEqual(["README.md"]);
  expect(readFileSync(now, "utf8")).toBe("text");
});
