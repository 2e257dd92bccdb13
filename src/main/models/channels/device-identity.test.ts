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

const registry: RunCommand = async (command, [verb, key, ...args]) => {
  expect([command, key]).toEqual(["reg", "HKCU\\Software\\Riziro"]);
  if (verb === "add") kept = args[args.indexOf("/d") + 1];
  if (!kept) throw new Error("ERROR: The system was unable to find the specified registry key or value.");
  return `\r\n${key}\r\n    DeviceId    REG_SZ    ${kept}\r\n\r\n`;
};
const keychain: RunCommand = async (command, [verb, ...args]) => {
  expect([command, ...args.slice(0, 4)]).toEqual(["security", "-s", "Riziro", "-a", "DeviceId"]);
  if (verb === "add-generic-password") kept = args[args.indexOf("-w") + 1];
  if (!kept) throw new Error("The specified item could not be found in the keychain.");
  return `${kept}\n`;
};
const nothing: RunCommand = () => Promise.reject(new Error("no such program"));

/** What a new start of the application gets. */
const load = (platform: NodeJS.Platform, run: RunCommand) =>
  createDeviceIdentity({ path, durableId: createDurableDeviceId(platform, run), deviceName: () => "书房" })();

test.each([
  ["win32", registry],
  ["darwin", keychain],
] as const)("on %s the id outlives the file, and wins over another one in it", async (platform, run) => {
  const first = await load(platform, run);
  expect(first).toMatchObject({ deviceId: kept, deviceName: "书房" });
  expect(await load(platform, run)).toEqual(first);

  rmSync(path);
  expect((await load(platform, run)).deviceId).toBe(first.deviceId);
  writeFileSync(path, JSON.stringify({ ...first, deviceId: "copied-from-elsewhere", deviceName: "旧名" }));
  expect(await load(platform, run)).toEqual({ ...first, deviceName: "旧名" });
  expect(JSON.parse(readFileSync(path, "utf8"))).toMatchObject({ deviceId: first.deviceId });
});

test("elsewhere the file alone holds it; a process has one id even when nothing can be stored", async () => {
  const first = await load("linux", nothing);
  expect(await load("linux", nothing)).toEqual(first);

  mkdirSync(`${path}.tmp`);
  writeFileSync(path, "{torn");
  const identity = createDeviceIdentity({
    path,
    durableId: createDurableDeviceId("win32", nothing),
    deviceName: () => "书房",
  });
  const [one, other] = await Promise.all([identity(), identity()]);
  expect(one).toEqual(other);
  expect(one.deviceId).toMatch(/^[0-9a-f-]{36}$/);
});
