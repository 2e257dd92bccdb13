/*
 * Builds the channel store, the proxy, the HTTP client and the device identity, and hands them out
 * as one object. The order matters: the client takes its proxy address from the proxy, and the
 * probes need both store and client. The page handlers work on these same instances, so a change
 * made by a page is seen by the host too.
 */
import { hostname } from "node:os";
import type { PageMessages } from "@riziro/desktop";
import { createHttpClient, type HttpClient } from "@riziro/desktop/network";
import type { DeviceIdentity } from "@riziro/shared/messages";
import { productUserAgent } from "@riziro/shared/providers";
import type { SecretBox } from "@riziro/session-store/secrets";
import { createDeviceIdentity } from "./device-identity";
import { createDurableDeviceId } from "./durable-device-id";
import { registerChannelHandlers } from "./handlers";
import { createChannelProbes } from "./probes";
import { createProxy } from "./proxy";
import { createChannelStore, type ChannelStore } from "./store/channel-store";
import { runSystemProgram } from "./system-program";

export interface Channels {
  readonly store: ChannelStore;
  /** For everything that the host asks of the network. */
  readonly http: HttpClient;
  /** For programs that connect by themselves. Throws when nobody can tell; then they must not start. */
  proxyAddress(): Promise<string | undefined>;
  deviceIdentity(): Promise<DeviceIdentity>;
  registerHandlers(messages: PageMessages): void;
  close(): Promise<void>;
}

export interface ChannelPorts {
  paths: { channelsPath: string; proxySettingsPath: string; deviceIdentityPath: string };
  secrets: SecretBox;
  productVersion: string;
  /** Every window loads its list of channels again. */
  channelsChanged(): void;
}

export function createChannels({ paths, secrets, productVersion, channelsChanged }: ChannelPorts): Channels {
  const store = createChannelStore({ path: paths.channelsPath, secrets });
  // Uses the same secret box as the store and the same way of running system programs as the
  // device id.
  const proxy = createProxy({ path: paths.proxySettingsPath, secrets, run: runSystemProgram });
  // Takes the address as a function, the very one given out as proxyAddress, so the client and
  // separate programs ask the same source.
  const http = createHttpClient({ proxyUrl: proxy.address, userAgent: productUserAgent(productVersion) });
  const probes = createChannelProbes({ store, http, productVersion });
  const deviceIdentity = createDeviceIdentity({
    path: paths.deviceIdentityPath,
    durableId: createDurableDeviceId(process.platform, runSystemProgram),
    deviceName: hostname,
  });
  return {
    store,
    http,
    proxyAddress: proxy.address,
    deviceIdentity,
    registerHandlers: (messages) =>
      registerChannelHandlers(messages, { deviceIdentity, store, probes, proxy, http, channelsChanged }),
    // Closes the HTTP client, which the probes share, so nothing should be asked of either
    // afterwards.
    close: () => http.close(),
  };
}
