import { hostname } from "node:os";
import type { PageMessages } from "@riziro/desktop";
import { runProcess } from "@riziro/desktop/processes";
import type { DeviceIdentity } from "@riziro/shared/messages";
import type { SecretBox } from "@riziro/session-store/secrets";
import { createDeviceIdentity } from "./device-identity";
import { createDurableDeviceId } from "./durable-device-id";
import { registerChannelHandlers } from "./handlers";
import { createChannelStore, type ChannelStore } from "./store/channel-store";

export interface Channels {
  readonly store: ChannelStore;
  deviceIdentity(): Promise<DeviceIdentity>;
  registerHandlers(messages: PageMessages): void;
}

export interface ChannelPorts {
  paths: { channelsPath: string; deviceIdentityPath: string };
  secrets: SecretBox;
  /** Every window loads its list of channels again. */
  channelsChanged(): void;
}

export function createChannels({ paths, secrets, channelsChanged }: ChannelPorts): Channels {
  const store = createChannelStore({ path: paths.channelsPath, secrets });
  const deviceIdentity = createDeviceIdentity({
    path: paths.deviceIdentityPath,
    durableId: createDurableDeviceId(process.platform, runSystemProgram),
    deviceName: hostname,
  });
  return {
    store,
    deviceIdentity,
    registerHandlers: (messages) => registerChannelHandlers(messages, { deviceIdentity, store, channelsChanged }),
  };
}

async function runSystemProgram(command: string, args: readonly string[]): Promise<string> {
  const { exitCode, stdout, stderr } = await runProcess(command, args, { timeoutMs: 5000 });
  if (exitCode !== 0) throw new Error(`${command}: ${stderr.trim()}`);
  return stdout;
}
