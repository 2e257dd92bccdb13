/*
 * Checks how the start reconciles the stored auto-launch setting with the system's own login
 * entry. Each row gives both states and a platform, then expects the calls that set the entry and
 * the setting afterwards.
 */
import type { SettingsStore } from "@riziro/storage/settings";
import { expect, test, vi } from "vitest";
import { createAutoLaunch } from "./auto-launch";

// The first row expects a call although both sides agree, since the entry is renewed whenever it
// is on. On macOS the system wins: an entry that is on turns a stored false into true.
test.each<[string, NodeJS.Platform, { isOn: boolean; isStored: boolean }, boolean[], boolean]>([
  ["leads to where the program lies now", "linux", { isOn: true, isStored: true }, [true], true],
  ["comes back", "win32", { isOn: false, isStored: true }, [true], true],
  ["goes", "linux", { isOn: true, isStored: false }, [false], false],
  ["stays away", "linux", { isOn: false, isStored: false }, [], false],
  ["is the system's on macOS", "darwin", { isOn: true, isStored: false }, [true], true],
  ["is not forced on macOS", "darwin", { isOn: false, isStored: true }, [], false],
])("at start the entry %s", async (_, platform, { isOn, isStored }, entries, stored) => {
  // One object serves reading and updating, so the last check sees what was stored.
  const values = { autoLaunch: isStored };
  const settings = { get: () => values, update: (change: object) => Object.assign(values, change) };
  const setOpensAtLogin = vi.fn(async () => {});
  const system = { opensAtLogin: async () => isOn, setOpensAtLogin };
  const autoLaunch = createAutoLaunch({
    system,
    settings: settings as unknown as SettingsStore,
    isPackaged: true,
    platform,
  });
  await autoLaunch.apply();
  expect(setOpensAtLogin.mock.calls.flat()).toEqual(entries);
  expect(values.autoLaunch).toBe(stored);
});
