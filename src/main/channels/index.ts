import { hostname } from "node:os";
import type { PageMessages } from "@riziro/desktop";
import { runProcess } from "@riziro/desktop/processes";
import type { DeviceIdentity } from "@riziro/shared/messages";
import { createDeviceIdentity } from "./device-identity";
import { createDurableDeviceId } from "./durable-device-id";
import { registerChannelHandlers } from "./handlers";

export interface Channels {
  deviceIdentity(): Promise<DeviceIdentity>;
  registerHandlers(messages: PageMessages): void;
}

export function createChannels({ deviceIdentityPath }: { deviceIdentityPath: string }): Channels {
  const deviceIdentity = createDeviceIdentity({
    path: deviceIdentityPath,
    durableId: createDurableDeviceId(process.platform, runSystemProgram),
    deviceName: hostname,
  });
  return {
    deviceIdentity,
    registerHandlers: (messages) => registerChannelHandlers(messages, { deviceIdentity }),
  };
}

async function runSystemProgram(command: string, args: readonly string[]): Promise<string> {
  const { exitCode, stdout, stderr } = await runProcess(command, args, { timeoutMs: 5000 });
  if (exitCode !== 0) throw new Error(`${command}: ${stderr.trim()}`);
  return stdout;
}
