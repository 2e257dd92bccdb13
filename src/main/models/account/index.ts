/**
 * The team account: a member signs in once and has the team's models, credits and devices. Without an address of its
 * service nobody notices that there is one, and nothing is asked of anybody.
 *
 * The models are channels like others (`serverManaged`). Pages ask the service through the host, which knows a list of what
 * they may. Whoever has the data keeps the sign-in (`keeper.ts`): this desktop, or a Core.
 */
import type { PageMessages } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import type { ModelRoute } from "@riziro/model-client";
import type { ConfigLayout } from "@riziro/storage/root";
import { KeychainWaiting, type SecretBox } from "@riziro/storage/secrets";
import { ACCOUNT_SIGNED_OUT, MODELS_PATH } from "@riziro/shared/account";
import type { DeviceIdentity } from "@riziro/shared/messages";
import type { Channels } from "../channels";
import { askForRelayTicket, createDevices } from "./devices";
import { registerAccountHandlers } from "./handlers";
import { sessionOf, type AccountKeeper, type AccountSession } from "./keeper";
import { keepSessions } from "./kept-session";
import { createManagedChannels } from "./managed-channels";
import { createMemberRequests } from "./member-requests";
import { routeDirectly, routeThroughAccount } from "./model-route";
import { createPageRequests } from "./page-requests";
import { createAccountService } from "./service";
import { createSession } from "./session";
import { createSignIn } from "./sign-in";

export type { AccountKeeper, AccountSession, Member } from "./keeper";

interface AccountPorts {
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
  /** Whom to ask while somebody else keeps the sign-in. */
  keptElsewhere?(): AccountKeeper | undefined;
  channels: Channels["store"];
  /** Every window asks anew who is signed in. */
  changed(): void;
  channelsChanged(): void;
  /** The first models that a person has shall serve agents too. */
  modelsArrived(): void;
}

export interface Account {
  /** Undefined while nobody is signed in. Renews a session whose time is up, and rejects when that cannot be done. */
  session(): Promise<AccountSession | undefined>;
  /** As it is known here: a session whose time is up is renewed when it is needed. */
  isSignedIn(): boolean;
  /** After the service has refused its tokens. */
  recoverSession(refused: AccountSession): Promise<AccountSession | undefined>;
  /** How models are asked that the account gives; undefined for channels of the person's own. */
  routeOf(channelId: string, path: "messages" | "chat" | "root"): ModelRoute | undefined;
  /** Looks whether the account has other models by now. Nobody waits for it. */
  syncChannels(): void;
  relayTicket(role: string): Promise<{ ticket: string; expiresAt: number }>;
  /** Hears that somebody is signed in or out, or has other rights. */
  follow(listener: () => void): () => void;
  registerHandlers(messages: PageMessages): void;
  /** At start, and when the machine has slept. */
  restore(): Promise<void>;
  /** Somebody else has kept the sign-in meanwhile, and its tokens are others now. */
  readAgain(): void;
  close(): Promise<void>;
}

const KEYCHAIN_WAIT_MS = 5_000;
/** Requests get the present token on their way. */
const NO_KEY = "of-the-team-account";

export function createAccount(ports: AccountPorts): Account {
  const { http, layout, secrets, deviceIdentity, productVersion, channels, changed, channelsChanged } = ports;
  const service = createAccountService(http, ports.address);
  const device = async () => {
    const { deviceId, deviceName } = await deviceIdentity();
    return { deviceId, deviceName, platform: process.platform, appVersion: productVersion };
  };

  const keeper = (): AccountKeeper => ports.keptElsewhere?.() ?? here;
  const isKeptHere = () => keeper() === here;
  const session = sessionOf(keeper);
  const ask = createMemberRequests({ service, session });
  const managed = createManagedChannels({
    ask,
    session,
    isKeptHere,
    store: channels,
    secrets,
    paths: layout,
    channelsChanged,
    modelsArrived: ports.modelsArrived,
  });
  const askForPage = createPageRequests({ ask, session, ordersPath: layout.accountOrdersPath });

  const listeners = new Set<() => void>();
  let wasRefused = false;
  const keeping = keepSessions({ baseUrl: service.baseUrl, paths: layout, secrets });
  const ownSession = createSession({
    service,
    keeping,
    device,
    isKeptHere,
    changed() {
      changed();
      for (const listener of listeners) listener();
      // The account's models are there as long as somebody is signed in, and others may come with a new plan.
      channelsChanged();
      managed.syncSoon();
    },
    refused() {
      wasRefused = true;
      // Nobody may use them any more, and they come with keys.
      managed.prune();
    },
  });
  const here: AccountKeeper = {
    session: ownSession,
    ...createSignIn({
      service,
      session: ownSession,
      device,
      begun: () => void (wasRefused = false),
      restoreChannels: managed.restore,
      pruneChannels: managed.prune,
    }),
    ...createDevices({ ask, device }),
  };
  let keychainTimer: NodeJS.Timeout | undefined;

  async function leaveDirect(channelId: string): Promise<boolean> {
    await managed.sync();
    const channel = channels.find(channelId);
    return channel !== undefined && channel.enabled && !channel.directDataPlane;
  }

  const account: Account = {
    session: session.current,
    isSignedIn: () => session.member() !== undefined,
    recoverSession: session.recover,
    syncChannels: managed.syncSoon,
    relayTicket: (role) => askForRelayTicket({ ask, listDevices: () => keeper().listDevices() }, role),

    routeOf(channelId, path) {
      const channel = channels.find(channelId);
      if (!channel?.serverManaged) return undefined;
      const member = session.member();
      if (!member) throw keeping.isReadable() ? new Error(ACCOUNT_SIGNED_OUT) : new KeychainWaiting();
      const through = routeThroughAccount({ session, accountId: member.teamAccountId, path });
      if (channel.directDataPlane) return { through: routeDirectly(through, () => leaveDirect(channelId)) };
      return { baseUrl: service.baseUrl + MODELS_PATH, apiKey: NO_KEY, through };
    },

    follow(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    registerHandlers: (messages) =>
      registerAccountHandlers(messages, { service, keeper, managed, askForPage, wasRefused: () => wasRefused }),

    async restore() {
      if (!service.baseUrl || !isKeptHere()) return;
      clearTimeout(keychainTimer);
      if (!keeping.isReadable()) {
        keychainTimer = setTimeout(() => void account.restore(), KEYCHAIN_WAIT_MS).unref();
        return;
      }
      if (await ownSession.restore()) managed.syncSoon();
    },
    readAgain: keeping.readAgain,
    async close() {
      clearTimeout(keychainTimer);
      await ownSession.close();
    },
  };
  return account;
}
