/** The copy of the device id that the operating system keeps, so that it outlives the configuration folder. */
import type { Registry } from "@riziro/desktop/processes";
import type { RunCommand } from "./system-program";

export interface DurableDeviceId {
  /** Undefined when there is none, or when the system does not tell. */
  read(): Promise<string | undefined>;
  write(id: string): Promise<void>;
}

const REGISTRY_KEY = "HKCU\\Software\\Riziro";
const KEYCHAIN_ITEM = ["-s", "Riziro", "-a", "DeviceId"];

interface IdKeepers {
  platform: NodeJS.Platform;
  registry: Pick<Registry, "read" | "write">;
  run: RunCommand;
}

export function createDurableDeviceId({ platform, registry, run }: IdKeepers): DurableDeviceId {
  switch (platform) {
    case "win32":
      return {
        read: () => orNone(async () => registry.read(REGISTRY_KEY, "DeviceId")?.toString()),
        write: (id) => registry.write(REGISTRY_KEY, "DeviceId", id),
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
