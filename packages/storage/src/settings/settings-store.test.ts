/*
 * Exercises the settings store against real files in a temporary folder, looking both at what
 * readers get and at the bytes on the disk. Opening a second store on the same path plays the part
 * of a restart, since nothing but the folder is shared between the two. The cases cover merging,
 * listeners, the dictation token, damaged files, refused writes and updates of the wrong shape.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AppSettingsUpdate } from "@riziro/shared/settings";
import { createSecretBox } from "../secrets";
import { createSettingsStore } from "./settings-store";

let folder: string;
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-settings-"));
  path = join(folder, "settings.json");
  // The store logs updates and failures, and several tests provoke failures on purpose.
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

function openSettings() {
  const secureStorage = { isAvailable: () => false, encrypt: () => Buffer.of(), decrypt: () => "" };
  // Lies in the test's folder, so stores opened one after another in a test find the same file and
  // can decrypt each other's tokens.
  const installationSecretPath = join(folder, "installation-secret.key");
  return createSettingsStore({ path, secrets: createSecretBox({ secureStorage, installationSecretPath }) });
}

const stored = () => JSON.parse(readFileSync(path, "utf8")) as Record<string, unknown>;

test("reading alone writes nothing; an update is there after a restart and told to every listener", () => {
  const settings = openSettings();
  expect(settings.get()).toMatchObject({ themeMode: "light", chatContentWidth: 736, goalIdleCheckinMaxCount: 3 });
  expect(readdirSync(folder)).toEqual([]);

  const heard = vi.fn();
  // Registered before `heard`, so its throw comes first and must not keep the later listener from
  // being called.
  settings.onChange(() => {
    throw new Error("a broken listener");
  });
  const release = settings.onChange(heard);
  settings.update({ themeMode: "dark", agentWorkspaceId: "w1" });
  release();
  // An undefined value passes the check as a present key and clears the setting; JSON then leaves
  // it out of the file.
  settings.update({ agentWorkspaceId: undefined });
  expect(heard).toHaveBeenCalledTimes(1);
  expect(openSettings().get()).toMatchObject({ themeMode: "dark" });
  expect(stored()).not.toHaveProperty("agentWorkspaceId");
});

test("a secret is encrypted in the file, unknown to readers, and kept until it is replaced or cleared", () => {
  const settings = openSettings();
  const dictation = { enabled: true, appId: "应用" };
  expect(settings.update({ voiceDictation: { ...dictation, accessToken: "ak-秘密" } }).voiceDictation).toEqual({
    ...dictation,
    hasAccessToken: true,
  });
  expect(readFileSync(path, "utf8")).not.toContain("秘密");

  // A blank token means "keep the stored one", and the caller's `hasAccessToken` is overwritten by
  // what the store itself knows.
  settings.update({ voiceDictation: { enabled: false, accessToken: " ", hasAccessToken: false } });
  settings.update({ voiceDictation: { enabled: true } });
  const restarted = openSettings();
  // `appId` is gone because an update replaces the whole dictation record; only the token is
  // carried over.
  expect(restarted.get().voiceDictation).toEqual({ enabled: true, hasAccessToken: true });
  expect(restarted.voiceDictationToken()).toBe("ak-秘密");

  restarted.update({ voiceDictation: { enabled: true, accessToken: null } });
  expect(restarted.get().voiceDictation).toEqual({ enabled: true, hasAccessToken: false });
  // The flag is derived on reading and stripped before writing, so the file holds neither it nor a
  // token.
  expect(stored().voiceDictation).toEqual({ enabled: true });
});

test("a token that an early version stored openly is encrypted at the first read, in every version on the disk", () => {
  writeFileSync(path, JSON.stringify({ voiceDictation: { accessToken: "open-token" } }));
  expect(openSettings().voiceDictationToken()).toBe("open-token");
  // Looks through all files in the folder, whatever their names; latin1 maps each byte to one
  // character, so binary content can be searched too.
  for (const name of readdirSync(folder))
    expect(readFileSync(join(folder, name), "latin1")).not.toContain("open-token");
  expect(openSettings().voiceDictationToken()).toBe("open-token");
});

test("damaged settings give the defaults, and their bytes survive the next update", () => {
  const torn = Buffer.from('{"themeMode": "dark", "agentChannel');
  writeFileSync(path, torn);
  const settings = openSettings();
  expect(settings.get().themeMode).toBe("light");
  // Reading must leave the torn bytes alone; only the next write moves on from them.
  expect(readFileSync(path)).toEqual(torn);

  settings.update({ autoLaunch: true });
  expect(stored()).toMatchObject({ themeMode: "light", autoLaunch: true });
  const kept = readdirSync(folder).filter((name) => name.includes("damaged"));
  expect(kept.map((name) => readFileSync(join(folder, name)))).toEqual([torn]);
});

test("a refused write changes nothing and tells nobody", () => {
  const settings = openSettings();
  settings.update({ themeMode: "dark" });
  const heard = vi.fn();
  settings.onChange(heard);
  mkdirSync(`${path}.tmp`); // stands where the next version must be written
  expect(() => settings.update({ themeMode: "light" })).toThrow("写入应用设置失败");
  // The store takes over the new settings and calls listeners only after the write has succeeded,
  // so a throw leaves memory as it was.
  expect(settings.get().themeMode).toBe("dark");
  expect(stored().themeMode).toBe("dark");
  expect(heard).not.toHaveBeenCalled();
});

test("updates from outside are plain values: no prototypes, no other kinds, no flood", () => {
  const settings = openSettings();
  // `JSON.parse` makes `__proto__` an ordinary own key, whereas an object literal would set the
  // prototype and leave nothing to test.
  settings.update(
    JSON.parse('{"__proto__": {"a": 1}, "later": {"__proto__": {"b": 2}, "kept": 3}}') as AppSettingsUpdate,
  );
  expect(stored().later).toEqual({ kept: 3 });
  expect(readFileSync(path, "utf8")).not.toContain("__proto__");
  // The first three are not plain records. The last has 9,000,007 characters, counting key and
  // quotes, against a limit of 8,388,608.
  for (const update of [null, [], "themeMode", { later: "x".repeat(9_000_000) }]) {
    expect(() => settings.update(update as AppSettingsUpdate)).toThrow("设置");
  }
});

test("a removed token leaves the backup too", () => {
  const settings = openSettings();
  settings.update({ voiceDictation: { accessToken: "geheim" } });
  settings.update({ voiceDictation: { accessToken: null } });
  // Searches for the field name, because the token is stored encrypted and its clear text would be
  // absent in either case.
  expect(readFileSync(`${path}.bak`, "utf8")).not.toContain("accessToken");
});
