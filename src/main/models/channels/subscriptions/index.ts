/**
 * Channels whose credential is a login. Its refresh token never leaves this folder but for its own service: everybody
 * else, the runtimes too, asks here for an access token before each request. So no token is renewed twice.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { SubscriptionServices } from "@riziro/agent-provider-pi";
import { isUnreached } from "@riziro/agent-core/patience";
import { HttpFailure } from "@riziro/desktop/network";
import { createSingleFlight } from "@riziro/storage/work";
import type { CoreResourceScope } from "@riziro/shared/core-target";
import { codedError } from "@riziro/shared/failures";
import type {
  Channel,
  ChannelChanges,
  ChannelCreateInput,
  ChannelLoginPrompt,
  ChannelModel,
} from "@riziro/shared/messages";
import {
  parseOAuthCredentials,
  PROVIDER_DIRECTORY,
  subscriptionOf,
  type OAuthCredentials,
  type SubscriptionProvider,
} from "@riziro/shared/providers";
import type { ChannelStore } from "../store/channel-store";
import { toPageChannel } from "../store/stored-channel";
import { describeLoginFailure, TEXTS } from "./texts";

export type Subscriptions = ReturnType<typeof createSubscriptions>;

interface SubscriptionPorts {
  store: ChannelStore;
  services: SubscriptionServices;
  openAddress(address: string): Promise<void>;
  /** While somebody else has this desktop's channels, a token that is renewed here would be missing there. */
  coreHasData(): boolean;
}

export interface ChannelLogin {
  provider: SubscriptionProvider;
  /** A channel, or what one is to be made of. */
  target: string | ChannelCreateInput;
  /** Whose channels the page means. */
  scope: CoreResourceScope;
}

/** Of the channels for which people sign in: this desktop, or a Core. */
export interface ChannelKeeper {
  find(id: string): Promise<Pick<Channel, "provider" | "serverManaged"> | undefined>;
  create(input: ChannelCreateInput): Promise<Channel>;
  update(id: string, changes: ChannelChanges): Promise<Channel>;
}

interface Asker {
  signal: AbortSignal;
  show(prompt: ChannelLoginPrompt): void;
}

/** A request that begins now must not outlast its token. */
const RENEWAL_MARGIN_MS = 5 * 60_000;
const LAST_RENEWAL_WAIT_MS = 2_000;

export function createSubscriptions({ store, services, openAddress, coreHasData }: SubscriptionPorts) {
  const ownChannels: ChannelKeeper = {
    find: async (id) => store.find(id),
    create: async (input) => toPageChannel(store.create(input)),
    update: async (id, changes) => toPageChannel(store.update(id, changes)),
  };
  const logins = new Map<SubscriptionProvider, AbortController>();
  const renewals = createSingleFlight<OAuthCredentials>();
  const underWay = new Set<Promise<unknown>>();
  /** A renewal uses up the stored token, so one that the disk refused is all that is left of the login. */
  const unsaved = new Map<string, { usedUp: string; login: OAuthCredentials }>();

  /** The channel may have become another service's while a turn went on: that one's token is not for this one. */
  function storedLogin(channelId: string, provider: SubscriptionProvider): OAuthCredentials | null {
    const channel = store.find(channelId);
    return channel && subscriptionOf(channel) === provider ? store.loginOf(channel) : null;
  }

  function keep(channelId: string, provider: SubscriptionProvider, usedUp: string, login: OAuthCredentials): void {
    try {
      // The person may have signed out, or in as somebody else.
      if (storedLogin(channelId, provider)?.refresh === usedUp)
        store.update(channelId, { apiKey: JSON.stringify(login) });
      unsaved.delete(channelId);
    } catch (error) {
      unsaved.set(channelId, { usedUp, login });
      console.error(`[Pi ${TEXTS[provider].name} OAuth] 刷新后的凭据回写失败，将在下次执行前重试:`, error);
    }
  }

  async function currentLogin(channelId: string, provider: SubscriptionProvider): Promise<OAuthCredentials> {
    if (!store.find(channelId)) throw new Error(`渠道不存在: ${channelId}`);
    const stored = storedLogin(channelId, provider);
    if (!stored) throw new Error(TEXTS[provider].noLogin);
    const held = unsaved.get(channelId);
    let login = held?.usedUp === stored.refresh ? held.login : stored;
    if (coreHasData()) {
      if (login.expires > Date.now()) return login;
      throw new Error(`${TEXTS[provider].service} 的登录由这台电脑上的内核续期，请在 Agent 使用后重试`);
    }
    if (login.expires - Date.now() <= RENEWAL_MARGIN_MS) {
      try {
        login = { ...login, ...checkedLogin(provider, await services.renew(provider, login)) };
      } catch (error) {
        const failure = describeLoginFailure(provider, error);
        const isExpired = login.expires <= Date.now();
        // Without a network nothing was used up, so one can ask again.
        if (isExpired && isUnreached(error)) throw new HttpFailure("unreachable", failure);
        // eslint-disable-next-line preserve-caught-error -- the cause may quote a token
        if (isExpired) throw new Error(failure);
        console.warn(`[${TEXTS[provider].name} OAuth] 续期失败，继续使用当前凭据: ${failure}`);
      }
    }
    if (login !== stored) keep(channelId, provider, stored.refresh, login);
    return login;
  }

  async function signIn(provider: SubscriptionProvider, { signal, show }: Asker): Promise<string> {
    let answer: unknown;
    try {
      answer = await services.login(provider, signal, (prompt) => {
        show(prompt);
        openAddress(prompt.address).catch((error: unknown) => console.warn(TEXTS[provider].notOpened, error));
      });
    } catch (error) {
      // eslint-disable-next-line preserve-caught-error -- the cause may quote a token
      if (!signal.aborted) throw new Error(describeLoginFailure(provider, error));
    }
    if (signal.aborted) throw codedError("SIGN_IN_CANCELLED", "登录已取消");
    return JSON.stringify(checkedLogin(provider, answer));
  }

  async function signInAndSave(
    provider: SubscriptionProvider,
    target: string | ChannelCreateInput,
    asker: Asker,
    channels: ChannelKeeper,
  ): Promise<Channel> {
    const { name } = TEXTS[provider];
    const mode = PROVIDER_DIRECTORY[provider].login === "chosen" ? ({ credentialMode: "oauth" } as const) : {};
    const service = { provider, baseUrl: PROVIDER_DIRECTORY[provider].baseUrl, ...mode };
    if (typeof target !== "string") {
      if (!target?.name?.trim() || !target.models?.some(({ enabled }) => enabled)) {
        throw new Error(`请填写渠道名称并至少启用一个 ${name} 模型`);
      }
      return channels.create({ ...target, ...service, apiKey: await signIn(provider, asker) });
    }
    async function isThere(id: string): Promise<boolean> {
      const channel = await channels.find(id);
      return channel?.provider === provider && !channel.serverManaged;
    }
    if (!(await isThere(target))) throw new Error(`${name} 渠道不存在或不可重新授权`);
    const apiKey = await signIn(provider, asker);
    if (!(await isThere(target))) throw new Error(`${name} 渠道已删除或类型改变，请重新选择渠道`);
    return channels.update(target, { ...service, apiKey });
  }

  async function accessTokenOf(channelId: string, provider: SubscriptionProvider): Promise<string> {
    const flight = renewals.run(`${provider} ${channelId}`, () => currentLogin(channelId, provider));
    underWay.add(flight);
    return (await flight.finally(() => underWay.delete(flight))).access;
  }

  /** A renewal that is cut off has used up the login, and has kept nothing. */
  const settled = () =>
    Promise.race([Promise.allSettled(underWay), wait(LAST_RENEWAL_WAIT_MS, undefined, { ref: false })]);

  return {
    settled,
    /** Whatever address the channel has been given, its token goes to its own service. */
    async credentialsOf(channelId: string, provider: SubscriptionProvider) {
      const { baseUrl } = PROVIDER_DIRECTORY[provider];
      const currentKey = () => accessTokenOf(channelId, provider);
      return { provider, baseUrl, apiKey: await currentKey(), currentKey };
    },

    /** A new channel is created only when the person has signed in. */
    async login(
      provider: SubscriptionProvider,
      target: string | ChannelCreateInput,
      asker: Asker,
      channels = ownChannels,
    ): Promise<Channel> {
      if (logins.has(provider)) throw new Error(`${TEXTS[provider].name} 登录正在进行，请先完成或取消`);
      const running = new AbortController();
      logins.set(provider, running);
      try {
        const signal = AbortSignal.any([asker.signal, running.signal]);
        return await signInAndSave(provider, target, { ...asker, signal }, channels);
      } finally {
        logins.delete(provider);
      }
    },
    cancelLogin: (provider: SubscriptionProvider): void => logins.get(provider)?.abort(),

    async modelsOf(provider: SubscriptionProvider): Promise<ChannelModel[]> {
      return (await services.models(provider)).map((model) => ({ ...model, enabled: true, source: "builtin-catalog" }));
    },
    async close(): Promise<void> {
      logins.forEach((running) => running.abort());
      await settled();
    },
  };
}

function checkedLogin(provider: SubscriptionProvider, answer: unknown): OAuthCredentials {
  const login = parseOAuthCredentials(JSON.stringify(answer ?? null));
  // The library takes a margin off xAI's time, which may leave none of it.
  if (login && (provider === "xai" || login.expires > Date.now())) return login;
  throw new Error(TEXTS[provider].badAnswer);
}
