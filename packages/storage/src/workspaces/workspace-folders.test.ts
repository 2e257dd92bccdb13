/*
 * Checks where sessions and workspace data end up, using real folders below a fresh temporary
 * root. Each test builds a resolver with foldersOf, which hands back one fixed workspace record,
 * and then compares paths or expects a refusal. Only mkdirSync is replaced, steered by the shared
 * readOnly.below, which afterEach clears so that one test's read-only folder does not reach the
 * next.
 */
import * as fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { knowsLinks } from "../../../../tools/testing/wine";
import { createWorkspaceFolders, WorkspaceRootMissingError, type WorkspaceStorage } from ".";

/** Root may write everywhere, so a read-only project is played: nothing can be created below this folder. */
const readOnly = vi.hoisted(() => ({ below: "" }));
vi.mock("node:fs", async (original) => {
  const actual = await original<typeof fs>();
  return {
    ...actual,
    mkdirSync(path: string, options: fs.MakeDirectoryOptions) {
      // The empty check comes first because every path starts with "", so without it all folders
      // would be refused.
      if (!readOnly.below || !path.startsWith(readOnly.below)) return actual.mkdirSync(path, options);
      throw Object.assign(new Error("EROFS: read-only file system"), { code: "EROFS" });
    },
  };
});

let root: string;
let project: string;
const central = () => join(root, "agent-workspaces", "demo");

beforeEach(() => {
  // The resolver answers with real paths, so a temporary folder that is itself reached through a
  // link must be resolved here, or the comparisons would fail.
  root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), "riziro-workspaces-")));
  project = join(root, "project");
  fs.mkdirSync(project, {});
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  readOnly.below = "";
  vi.restoreAllMocks();
  fs.rmSync(root, { recursive: true, force: true });
});

const foldersOf = (workspace?: { storageMode?: "managed" | "project"; rootPath?: string }) =>
  createWorkspaceFolders({ agentWorkspacesDir: join(root, "agent-workspaces"), findWorkspace: () => workspace });

test("a workspace lives in its project, or in the application's folder", () => {
  const resolve = foldersOf().resolveWorkspaceStorage;
  const managed: WorkspaceStorage = {
    mode: "managed",
    rootPath: central(),
    configDir: central(),
    runtimeDir: central(),
  };
  expect(resolve("demo", undefined)).toEqual(managed);
  // A relative root cannot be used, so the central folder serves, and the flag records that a
  // project was asked for.
  expect(resolve("demo", { storageMode: "project", rootPath: "relative" })).toEqual({
    ...managed,
    degradedFromProject: true,
  });
  const named = knowsLinks ? join(root, "link") : project;
  if (knowsLinks) fs.symlinkSync(project, named);
  expect(resolve("demo", { rootPath: named })).toEqual({
    mode: "project",
    rootPath: project,
    configDir: join(project, ".riziro"),
    runtimeDir: central(),
  });
  expect(() => resolve("../other", undefined)).toThrow("workspaceSlug 包含非法路径片段");
});

test("a session works inside its workspace, and centrally while the project cannot be written", () => {
  expect(foldersOf().getAgentSessionStorageDir("demo", "s1")).toBe(join(central(), "sessions", "s1"));
  const folders = foldersOf({ storageMode: "project", rootPath: project });
  const own = join(project, ".riziro", "sessions", "s1");
  // An empty folder counts as a disconnected disk. This file makes the project count as present.
  fs.writeFileSync(join(project, "README.md"), "");
  expect(folders.getAgentSessionStorageDir("demo", "s1")).toBe(own);
  expect(fs.existsSync(own)).toBe(true);

  readOnly.below = project;
  // The second call finds the central folder already made, yet tries the project first again and
  // warns again.
  for (let call = 1; call <= 2; call++) {
    expect(folders.getAgentSessionStorageDir("demo", "s2")).toBe(join(central(), "sessions", "s2"));
    expect(console.warn).toHaveBeenCalledTimes(call);
  }
  // A managed workspace has no second place to go, so the refusal reaches the caller.
  readOnly.below = central();
  expect(() => foldersOf().getAgentSessionStorageDir("demo", "s3")).toThrow("EROFS");
});

test("a session never leaves its project, and a lost project is told", () => {
  const folders = foldersOf({ rootPath: project });
  // The project is still empty here, so this also shows that the session name is checked before
  // the folder.
  expect(() => folders.getAgentSessionStorageDir("demo", "../..")).toThrow("sessionId 包含非法路径片段");
  if (knowsLinks) {
    // The link's target exists, so the project counts as present and the check for links is
    // reached.
    fs.symlinkSync(tmpdir(), join(project, ".riziro"));
    expect(() => folders.getAgentSessionStorageDir("demo", "s1")).toThrow("项目会话路径的符号链接指向项目外");
  }
  const isLost = () => expect(() => folders.getAgentSessionStorageDir("demo", "s1")).toThrow(WorkspaceRootMissingError);
  fs.rmSync(project, { recursive: true });
  isLost();
  fs.mkdirSync(project); // as a disk leaves it that is not connected
  isLost();
});
