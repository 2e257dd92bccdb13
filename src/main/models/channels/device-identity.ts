/*
 * Brings together an id from the system's store and a record in a file, and makes up what neither
 * has. Both are read first and then brought into line with the result.
 */
import { randomUUID } from "node:crypto";
import type { DeviceIdentity } from "@riziro/shared/messages";
import { createJsonDocument } from "@riziro/storage/files";
import type { DurableDeviceId } from "./durable-device-id";

interface DeviceIdentityPorts {
  path: string;
  durableId: DurableDeviceId;
  deviceName(): string;
}

/** The identity, made at the first call. Every call of one process gets the same, also when it cannot be stored. */
export function createDeviceIdentity(ports: DeviceIdentityPorts): () => Promise<DeviceIdentity> {
  let identity: Promise<DeviceIdentity> | undefined;
  // The promise is kept, not its result, so calls that overlap wait for the same load and cannot
  // make two ids.
  return () => (identity ??= loadDeviceIdentity(ports));
}

async function loadDeviceIdentity({ path, durableId, deviceName }: DeviceIdentityPorts): Promise<DeviceIdentity> {
  const document = createJsonDocument<DeviceIdentity | undefined>({
    path,
    parse: asIdentity,
    initial: () => undefined,
  });
  const durable = await durableId.read();
  const stored = readStored();
  // Chosen field by field. With "a" in the system and "b" named "书房" in the file, the result is
  // "a" named "书房", with the file's date.
  const identity: DeviceIdentity = {
    deviceId: durable ?? stored?.deviceId ?? randomUUID(),
    deviceName: stored?.deviceName ?? deviceName(),
    registeredAt: stored?.registeredAt ?? Date.now(),
  };
  // A refusal is swallowed, since the file written below can still carry the id.
  if (!durable) await durableId.write(identity.deviceId).catch(() => {});
  // A file that already has this id is left untouched; a missing or unreadable one, or another id,
  // leads to a write.
  if (stored?.deviceId !== identity.deviceId) {
    try {
      document.write(identity);
    } catch (error) {
      console.warn("[身份] 持久化设备身份失败:", error);
    }
  }
  console.info(`[身份] 设备身份: ${identity.deviceName} (${identity.deviceId})${durable ? " [OS级持久]" : ""}`);
  return identity;

  function readStored(): DeviceIdentity | undefined {
    try {
      return document.read().value;
    } catch {
      return undefined; // the write below reports what is wrong with the file
    }
  }
}

function asIdentity(stored: unknown): DeviceIdentity {
  // Null throws here as well, and fields beyond these three are dropped.
  const { deviceId, deviceName, registeredAt } = stored as Partial<DeviceIdentity>;
  if (typeof deviceId !== "string" || deviceId === "") throw new Error("no device id");
  if (typeof deviceName !== "string" || typeof registeredAt !== "number") throw new Error("an incomplete identity");
  return { deviceId, deviceName, registeredAt };
}
