/**
 * The team account: a member signs in once and has the team's models, credits and devices. Without an address of its
 * service nobody notices that there is one, and nothing is asked of anybody.
 */
import type { PageMessages } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import type { ModelRoute } from "@riziro/model-client";
import type { ConfigLayout } from "@riziro/session-store/root";
import { KeychainWaiting, type SecretBox } from "@riziro/session-store/secrets";
import { ACCOUNT_SIGNED_OUT } from "@riziro/shared/account";
import type { DeviceIdentity } from "@riziro/shared/messages";
import type { Channels } from "../channels";
import { createDevices } from "./devices";
import { registerAccountHandlers } from "./handlers";
import { keepSessions } from "./kept-session";
import { createManagedChannels } from "./managed-channels";
import { routeDirectly, routeThroughAccount } from "./model-route";
import { createPageRequests } from "./page-requests";
import { createAccountService } from "./service";
import { createSession, type AccountSession } from "./session";
import { createSignIn } from "./sign-in";

export interface AccountPorts {
  /** Of the service; blank when there is none. */
  address: string;
  http: HttpClient;
  layout: Pick<
    ConfigLayout,
    "accountTokensPath" | "accountServersPath" | "accountOrdersPath" | "channelsPath" | "channelsBeforeSyncPath"
  >;
  secrets: SecretBox;
  deviceIdentity(): Promise<DeviceIdentity>;
  productVersion: string;
  channels: Channels["store"];
  /** Every window asks anew who is signed in. */
  changed(): void;
  channelsChanged(): void;
  /** A sign-in of an earlier start, whose time was up, counts again. */
  restored(teamEmail: string): void;
  /** The first models that a person has shall serve agents too. */
  modelsArrived(): void;
}

export interface Account {
  /** Undefined while nobody is signed in. Renews a session whose time is up, and rejects when that cannot be done. */
  session(): Promise<AccountSession | undefined>;
  /** As it is known here. */
  isSignedIn(): boolean;
  /** After the service has refused this token. */
  recoverSession(refused: string): Promise<AccountSession | undefined>;
  /** How models are asked that the account gives; undefined for channels of the person's own. */
  routeOf(channelId: string, path: "messages" | "chat" | "root"): ModelRoute | undefined;
  /** Looks whether the account has other models by now. Nobody waits for it. */
  syncChannels(): void;
  relayTicket(role: string): Promise<{ ticket: string; expiresAt: number }>;
  /** Hears that somebody is signed in or out, or has other rights. */
  follow(listener: () => void): () => void;
  registerHandlers(messages: PageMessages, edition: "oss" | "commercial"): void;
  /** At start, and when the machine has slept. */
  restore(): Promise<void>;
  close(): Promise<void>;
}

const KEYCHAIN_WAIT_MS = 5_000;

export function createAccount(ports: AccountPorts): Account {
  const { http, layout, secrets, deviceIdentity, productVersion, channels, changed, channelsChanged } = ports;
  const service = createAccountService(http, ports.address);
  const keeping = keepSessions({ baseUrl: service.baseUrl, paths: layout, secrets });
  const device = async () => {
    const { deviceId, deviceName } = await deviceIdentity();
    return { deviceId, deviceName, platform: process.platform, appVersion: productVersion };
  };
  const session = createSession({
    service,
    keeping,
    device,
    changed() {
      changed();
      for (const listener of listeners) listener();
      // Its models are there as long as somebody is signed in.
      channelsChanged();
    },
  });
  const managed = createManagedChannels({
    ...{ service, session, store: channels, secrets, paths: layout, channelsChanged },
    modelsArrived: ports.modelsArrived,
  });
  const signIn = createSignIn({
    ...{ service, session, device },
    begun: managed.syncSoon,
    restoreChannels: managed.restore,
    pruneChannels: managed.prune,
  });
  const devices = createDevices({ service, session, device });
  const askForPage = createPageRequests({ service, session, ordersPath: layout.accountOrdersPath });
  const listeners = new Set<() => void>();
  let keychainTimer: NodeJS.Timeout | undefined;

  async function leaveDirect(channelId: string): Promise<boolean> {
    await managed.sync();
    const channel = channels.find(channelId);
    return channel !== undefined && channel.enabled && !channel.directDataPlane;
  }

  const account: Account = {
    session: session.current,
    isSignedIn: () => session.snapshot() !== undefined,
    recoverSession: session.recover,
    syncChannels: managed.syncSoon,
    relayTicket: (role) => devices.relayTicket(role),

    routeOf(channelId, path) {
      const channel = channels.find(channelId);
      if (!channel?.serverManaged) return undefined;
      if (!keeping.isReadable()) throw new KeychainWaiting();
      const kept = session.kept();
      if (!kept) throw new Error(ACCOUNT_SIGNED_OUT);
      const root = `${service.baseUrl}/v1/proxy`;
      const through = routeThroughAccount({ session, root, path });
      if (channel.directDataPlane) {
        return { through: routeDirectly(through, () => leaveDirect(channelId)) };
      }
      return { baseUrl: root, apiKey: (kept.commercialMode && kept.relayToken) || kept.accessToken, through };
    },

    follow(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    registerHandlers: (messages, edition) =>
      registerAccountHandlers(messages, {
        ...{ service, session, signIn, devices, managed, askForPage, device },
        edition,
      }),

    async restore() {
      if (!service.baseUrl) return;
      clearTimeout(keychainTimer);
      if (!keeping.isReadable()) {
        keychainTimer = setTimeout(() => void account.restore(), KEYCHAIN_WAIT_MS).unref();
        return;
      }
      const hadEnded = session.snapshot() === undefined;
      if (!(await session.restore())) return;
      if (hadEnded) ports.restored(session.kept()?.teamEmail ?? "");
      managed.syncSoon();
    },
    async close() {
      clearTimeout(keychainTimer);
      await session.close();
    },
  };
  return account;
}
