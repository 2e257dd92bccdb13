/** The copy of the device id that the operating system keeps, so that it outlives the configuration folder. */
import type { RunCommand } from "./system-program";

export interface DurableDeviceId {
  /** Undefined when there is none, or when the system does not tell. */
  read(): Promise<string | undefined>;
  write(id: string): Promise<void>;
}

const REGISTRY_KEY = "HKCU\\Software\\Riziro";
const KEYCHAIN_ITEM = ["-s", "Riziro", "-a", "DeviceId"];

export function createDurableDeviceId(platform: NodeJS.Platform, run: RunCommand): DurableDeviceId {
  switch (platform) {
    case "win32":
      return {
        read: () =>
          orNone(async () => {
            const output = await run("reg", ["query", REGISTRY_KEY, "/v", "DeviceId"]);
            return /DeviceId\s+REG_SZ\s+(\S+)/.exec(output)?.[1];
          }),
        async write(id) {
          await run("reg", ["add", REGISTRY_KEY, "/v", "DeviceId", "/t", "REG_SZ", "/d", id, "/f"]);
        },
      };
    case "darwin":
      return {
        read: () =>
          orNone(async () => (await run("security", ["find-generic-password", ...KEYCHAIN_ITEM, "-w"])).trim()),
        async write(id) {
          await run("security", ["add-generic-password", ...KEYCHAIN_ITEM, "-w", id, "-U"]);
        },
      };
    default:
      return { read: async () => undefined, write: async () => {} };
  }
}

async function orNone(read: () => Promise<string | undefined>): Promise<string | undefined> {
  try {
    return (await read()) || undefined;
  } catch {
    return undefined;
  }
}
