/*
 * Checks which source wins when a device's identity is loaded again and again: the system's own
 * store, the file, or a fresh id. One variable plays the registry or the keychain and survives
 * between loads, while a temporary folder holds the file. Both are reset before each test.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createDeviceIdentity } from "./device-identity";
import { createDurableDeviceId } from "./durable-device-id";
import type { RunCommand } from "./system-program";

let folder: string;
let path: string;
/** What the system program keeps between its calls. */
let kept: string | undefined;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-identity-"));
  path = join(folder, "device-identity.json");
  kept = undefined;
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

type Keepers = Omit<Parameters<typeof createDurableDeviceId>[0], "platform">;

/**
 * Answers for this one key and name, so a read under another would find nothing.
 */
const registry: Keepers["registry"] = {
  read: (key, name) => (`${key}\\${name}` === "HKCU\\Software\\Riziro\\DeviceId" ? kept : undefined),
  async write(_, __, text) {
    kept = text;
  },
};
/**
 * The verb comes first, then the four arguments that name the item, which are the same for reading
 * and adding. When adding, the id is what follows "-w". The answer ends in a line break, so the id
 * matches only if the reader trims it.
 */
const keychain: RunCommand = async (command, [verb, ...args]) => {
  expect([command, ...args.slice(0, 4)]).toEqual(["security", "-s", "Riziro", "-a", "DeviceId"]);
  if (verb === "add-generic-password") kept = args[args.indexOf("-w") + 1];
  if (!kept) throw new Error("The specified item could not be found in the keychain.");
  return `${kept}\n`;
};
const refusal = () => Promise.reject(new Error("no such program"));
/**
 * Reads find nothing, while writes and commands reject: a system without any store of its own.
 */
const nothing: Keepers = { registry: { read: () => undefined, write: refusal }, run: refusal };

/** What a new start of the application gets. */
const load = (platform: NodeJS.Platform, keepers: Partial<Keepers>) => {
  // The given keepers come last and so replace the refusing ones.
  const durableId = createDurableDeviceId({ platform, ...nothing, ...keepers });
  return createDeviceIdentity({ path, durableId, deviceName: () => "书房" })();
};

test.each([
  ["win32", { registry }],
  ["darwin", { run: keychain }],
] as const)("on %s the id outlives the file, and wins over another one in it", async (platform, keepers) => {
  // Neither file nor store has an id yet, so a new one is made and must have reached the store.
  const first = await load(platform, keepers);
  expect(first).toMatchObject({ deviceId: kept, deviceName: "书房" });
  expect(await load(platform, keepers)).toEqual(first);

  rmSync(path);
  expect((await load(platform, keepers)).deviceId).toBe(first.deviceId);
  // The foreign id in the file loses to the kept one, but the changed name stays, and the file is
  // then written again with the right id.
  writeFileSync(path, JSON.stringify({ ...first, deviceId: "copied-from-elsewhere", deviceName: "旧名" }));
  expect(await load(platform, keepers)).toEqual({ ...first, deviceName: "旧名" });
  expect(JSON.parse(readFileSync(path, "utf8"))).toMatchObject({ deviceId: first.deviceId });
});

test("elsewhere the file alone holds it; a process has one id even when nothing can be stored", async () => {
  const first = await load("linux", nothing);
  expect(await load("linux", nothing)).toEqual(first);

  // For the case where nothing can be stored: the file holds broken JSON, and a folder occupies
  // the neighbouring .tmp name.
  mkdirSync(`${path}.tmp`);
  writeFileSync(path, "{torn");
  const identity = createDeviceIdentity({
    path,
    durableId: createDurableDeviceId({ platform: "win32", ...nothing }),
    deviceName: () => "书房",
  });
  // The second call starts before the first has settled, so equal ids show that both share one
  // load.
  const [one, other] = await Promise.all([identity(), identity()]);
  expect(one).toEqual(other);
  expect(one.deviceId).toMatch(/^[0-9a-f-]{36}$/);
});
