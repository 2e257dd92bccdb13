/*
 * Pins three helpers by their results alone: the merging of a command's environment, the launch
 * that is built for WSL, and the memory of which files have been read. No process is started and
 * no file is touched.
 */
import { expect, it } from "vitest";
import { createFileVersions } from "./file-versions";
import { launchOf, mergeCommandEnv } from "./launch";

it("replaces a proxy or path under either spelling, and nothing else", () => {
  // `name` and `NAME` both stay, since only a path or proxy is matched across spellings. `toEqual`
  // passes over undefined properties, so `GONE` may be missing or undefined.
  const base = { Path: "old", http_proxy: "old", name: "kept", GONE: undefined };
  expect(mergeCommandEnv(base, { PATH: "new", HTTP_PROXY: "new", NAME: "other" })).toEqual({
    PATH: "new",
    HTTP_PROXY: "new",
    name: "kept",
    NAME: "other",
  });
});

it("hands a command to WSL as one argument, with the variables that make sense there", () => {
  const execution = { shellKind: "wsl", wslDistro: "Ubuntu", env: { Path: "C:\\", HTTPS_PROXY: "p" } } as const;
  const host = { WSLENV: "X/p", OTHER: "a", GIT_CONFIG_KEY_0: "user.name" };
  expect(launchOf("echo '$A'", "C:\\工作", execution, host)).toMatchObject({
    program: "wsl.exe",
    args: ["--distribution", "Ubuntu", "--cd", "C:\\工作", "--exec", "bash", "-c", "echo '$A'"],
    env: { WSLENV: "X/p:HTTPS_PROXY:GIT_CONFIG_KEY_0" },
  });
});

it("takes a touched file for unchanged, and forgets the least recently used of 501", () => {
  const versions = createFileVersions();
  const state = { mtimeMs: 1.5, size: 1, hash: "a" };
  for (let file = 0; file < 500; file++) versions.record(`${file}`, { ...state, complete: true });
  expect(versions.check("0", { ...state, mtimeMs: 9 })).toEqual({ ok: true });
  expect(versions.check("0", { ...state, hash: "b" })).toMatchObject({ kind: "changed" });
  // The checks above count as use, so "0" is no longer the oldest and this 501st entry pushes out
  // "1".
  versions.record("500", { ...state, complete: true });
  expect(versions.check("0", state)).toEqual({ ok: true });
  expect(versions.check("1", state)).toMatchObject({ kind: "not_read" });
});

it("knows a file whose parts were read one after the other, also after one more look at a part", () => {
  const versions = createFileVersions();
  const seen = { mtimeMs: 1, size: 9, hash: "a", complete: false };
  const check = () => versions.check("a", seen).ok;
  versions.record("a", { ...seen, part: { from: 1, next: 2001 } });
  versions.record("a", { ...seen, part: { from: 2500 } });
  expect(check()).toBe(false);
  versions.record("a", { ...seen, part: { from: 2001 } });
  expect(check()).toBe(true);
  versions.record("a", { ...seen, part: { from: 10, next: 20 } });
  expect(check()).toBe(true);
  // Another hash is another text: the parts seen under "a" no longer count, and this one leaves
  // out the beginning.
  versions.record("a", { ...seen, hash: "b", part: { from: 2001 } });
  expect(versions.check("a", { ...seen, hash: "b" }).ok).toBe(false);
});
