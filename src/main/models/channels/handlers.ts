/*
 * Connects a page's messages about channels, logins and the proxy with the services that answer
 * them. Changes go to the store first and are then announced to the windows, so a change that
 * throws is not announced. Probes and logins run as cancellable requests tied to their window, and
 * they share one register of what is running. Stored channels are converted before a page gets
 * them from the list, create or update messages.
 */
import { randomUUID } from "node:crypto";
import type { PageMessages } from "@riziro/desktop";
import { isOnThisMachine, type HttpClient } from "@riziro/desktop/network";
import type { ChannelPorts as ModelAccessPorts } from "@riziro/model-client";
import type { ChannelLoginPrompt } from "@riziro/shared/messages";
import type { ChannelPorts } from ".";
import { createCancellableRequests } from "./cancellable-requests";
import type { ChannelProbes } from "./probes";
import type { Proxy } from "./proxy";
import { testProxy } from "./proxy/test-proxy";
import { getChannelPlanQuota } from "./quotas";
import type { ChannelStore } from "./store/channel-store";
import { toPageChannel } from "./store/stored-channel";
import type { Subscriptions } from "./subscriptions";

/** The team account, whose models are channels too. */
export interface ChannelAccount {
  isSignedIn(): boolean;
  /** Looks whether the account has other models by now. */
  syncSoon(): void;
  routeOf: ModelAccessPorts["routeOf"];
}

interface ChannelHandlerPorts {
  store: ChannelStore;
  probes: ChannelProbes;
  subscriptions: Subscriptions;
  proxy: Proxy;
  http: HttpClient;
  account: ChannelAccount;
  keeperOfLogin: ChannelPorts["keeperOfLogin"];
  /** Every window loads its list of channels again. */
  channelsChanged(): void;
}

export function registerChannelHandlers(messages: PageMessages, ports: ChannelHandlerPorts): void {
  const { store, probes, subscriptions, proxy, http, account, keeperOfLogin, channelsChanged } = ports;
  // One register for all handlers below: the cancel message finds a request only because it was
  // started through the same one.
  const requests = createCancellableRequests();

  messages.handle("channel:list", (_, options) => {
    // Started without waiting, so this answer shows the store as it is now.
    if (!options?.localOnly) account.syncSoon();
    const isSignedIn = account.isSignedIn();
    // Channels managed by the server stay in the store after signing out but are hidden until the
    // account is signed in again.
    return store
      .list()
      .filter(({ serverManaged }) => isSignedIn || !serverManaged)
      .map(toPageChannel);
  });
  messages.handle("channel:create", (_, input) => {
    const channel = store.create(input);
    channelsChanged();
    return toPageChannel(channel);
  });
  messages.handle("channel:update", (_, id, changes) => {
    const channel = store.update(id, changes);
    channelsChanged();
    return toPageChannel(channel);
  });
  messages.handle("channel:delete", (_, id) => {
    store.remove(id);
    channelsChanged();
  });

  // The page chooses the id. Using it again in the same window while the first request runs aborts
  // that one.
  messages.handle("channel:test-direct", ({ window }, input) =>
    requests.run(window, input.requestId, (signal) => probes.test(input, signal)),
  );
  messages.handle("channel:fetch-models", ({ window }, input) =>
    requests.run(window, input.requestId, (signal) => probes.fetchModels(input, signal)),
  );
  messages.handle("channel:cancel-request", ({ window }, requestId) => requests.cancel(window, requestId));

  // The first name goes into the message, the second to the subscriptions: "codex" gives
  // "channel:codex-login" for the provider "openai-codex".
  for (const [name, provider] of [
    ["codex", "openai-codex"],
    ["xai", "xai"],
  ] as const) {
    messages.handle(`channel:${name}-login`, async ({ window }, ...[target, scope]) => {
      // Settled before the login starts, so a failure here leaves no request running and no
      // listener behind.
      const keeper = scope ? await keeperOfLogin(window, { provider, target, scope }) : undefined;
      const show = (prompt: ChannelLoginPrompt) => window.send("channel:login-prompt", prompt);
      // A name made here, since the page sends none; it lets the listener below cancel just this
      // login.
      const requestId = randomUUID();
      // A page that is loaded anew could neither finish nor cancel it, and it would keep out the next for minutes.
      const release = window.on("loaded", () => requests.cancel(window, requestId));
      // The listener goes whether the login succeeds, fails or is cancelled. The windows are told
      // of new channels only after success, because a failure leaves the handler at this await.
      const channel = await requests
        .run(window, requestId, (signal) => subscriptions.login(provider, target, { signal, show }, keeper))
        .finally(release);
      channelsChanged();
      return channel;
    });
    messages.handle(`channel:${name}-login-cancel`, () => subscriptions.cancelLogin(provider));
    messages.handle(`channel:${name}-models`, () => subscriptions.modelsOf(provider));
  }
  messages.handle("channel:get-plan-quota", (_, id) => getChannelPlanQuota(ports, id));

  messages.handle("proxy:get-settings", () => proxy.settings());
  messages.handle("proxy:update-settings", (_, settings) => proxy.update(settings));
  messages.handle("proxy:detect-system", () => proxy.detectSystem());
  messages.handle("proxy:test", () =>
    testProxy({
      address: proxy.address,
      http,
      // Looked up when the test calls it, not before. The first enabled channel whose address is
      // set and lies on another machine is taken; without one the answer is undefined.
      channelAddress: () =>
        store.list().find(({ enabled, baseUrl }) => enabled && baseUrl && !isOnThisMachine(baseUrl))?.baseUrl,
    }),
  );
}
