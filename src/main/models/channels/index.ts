/** Providers of models: what is configured, its keys and logins, and the way to them through the person's proxy. */
import { hostname } from "node:os";
import { createSubscriptionServices } from "@riziro/agent-provider-pi";
import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import { createHttpClient, type HttpClient } from "@riziro/desktop/network";
import { registry } from "@riziro/desktop/processes";
import type { ChannelPorts as ModelAccessPorts } from "@riziro/model-client";
import type { DeviceIdentity } from "@riziro/shared/messages";
import { productUserAgent } from "@riziro/shared/providers";
import type { SecretBox } from "@riziro/storage/secrets";
import { createAskModel, type AskModel } from "./ask-model";
import { createDeviceIdentity } from "./device-identity";
import { createDurableDeviceId } from "./durable-device-id";
import { registerChannelHandlers, type ChannelAccount } from "./handlers";
import { createChannelProbes } from "./probes";
import { createProxy, type ProxyInForce } from "./proxy";
import { whyUnreachable } from "./reachability";
import { createChannelStore, type ChannelStore } from "./store/channel-store";
import { createSubscriptions, type ChannelKeeper, type ChannelLogin, type Subscriptions } from "./subscriptions";
import { runSystemProgram } from "./system-program";

export type { AskModel, ProxyInForce };
export type { ChannelKeeper, ChannelLogin } from "./subscriptions";

export interface Channels {
  readonly store: ChannelStore;
  /** For everything that the host asks of the network. */
  readonly http: HttpClient;
  /** For programs that connect by themselves. Throws when nobody can tell; then they must not start. */
  proxyInForce(): Promise<ProxyInForce | undefined>;
  /** For a request to `url`. */
  proxyAddress(url?: string): Promise<string | undefined>;
  subscriptionCredentials: Subscriptions["credentialsOf"];
  readonly models: ModelAccessPorts;
  askModel: AskModel;
  /** Undefined when a channel's service answers, or when nobody can tell. */
  whyUnreachable(channelId: string): Promise<string | undefined>;
  deviceIdentity(): Promise<DeviceIdentity>;
  registerHandlers(messages: PageMessages): void;
  /** No login is being renewed. */
  settled(): Promise<unknown>;
  close(): Promise<void>;
}

export interface ChannelPorts {
  paths: { channelsPath: string; proxySettingsPath: string; deviceIdentityPath: string };
  secrets: SecretBox;
  productVersion: string;
  account: ChannelAccount;
  /** In the person's own browser. */
  openAddress(address: string): Promise<void>;
  /** Undefined for this desktop, where nobody else is meant. */
  keeperOfLogin(window: DesktopWindow, login: ChannelLogin): Promise<ChannelKeeper | undefined>;
  /** A Core on this machine works with the same channels. */
  coreHasData(): boolean;
  /** Every window loads its list of channels again. */
  channelsChanged(): void;
}

export function createChannels(ports: ChannelPorts): Channels {
  const { paths, secrets, productVersion, account, openAddress, channelsChanged } = ports;
  const store = createChannelStore({ path: paths.channelsPath, secrets });
  const proxy = createProxy({ path: paths.proxySettingsPath, secrets, registry, run: runSystemProgram });
  const http = createHttpClient({ proxyUrl: proxy.address, userAgent: productUserAgent(productVersion) });
  const probes = createChannelProbes({ store, http });
  const services = createSubscriptionServices(http, productVersion);
  const subscriptions = createSubscriptions({ store, services, openAddress, coreHasData: ports.coreHasData });
  const models: ModelAccessPorts = {
    findChannel: store.find,
    keyOf: (id) => store.keyOf(store.find(id)!),
    routeOf: account.routeOf,
  };
  const deviceIdentity = createDeviceIdentity({
    path: paths.deviceIdentityPath,
    durableId: createDurableDeviceId({ platform: process.platform, registry, run: runSystemProgram }),
    deviceName: hostname,
  });
  return {
    store,
    http,
    proxyInForce: proxy.inForce,
    proxyAddress: proxy.address,
    subscriptionCredentials: subscriptions.credentialsOf,
    models,
    askModel: createAskModel({ models, http, subscriptions, services }),
    whyUnreachable: (channelId) => whyUnreachable({ store, http }, channelId),
    deviceIdentity,
    registerHandlers: (messages) =>
      registerChannelHandlers(messages, {
        store,
        probes,
        subscriptions,
        proxy,
        http,
        account,
        channelsChanged,
        keeperOfLogin: ports.keeperOfLogin,
      }),
    settled: subscriptions.settled,
    async close() {
      await subscriptions.close();
      return http.close();
    },
  };
}
