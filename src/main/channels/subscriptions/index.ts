/**
 * Channels whose credential is a login. Its refresh token never leaves this folder but for its own service: everybody
 * else, the runtimes too, asks here for an access token before each request. So no token is renewed twice.
 */
import type { SubscriptionServices } from "@riziro/agent-provider-pi";
import { createSingleFlight } from "@riziro/session-store/work";
import type { ChannelCreateInput, ChannelLoginPrompt, ChannelModel } from "@riziro/shared/messages";
import {
  parseOAuthCredentials,
  PROVIDER_DIRECTORY,
  subscriptionOf,
  type OAuthCredentials,
  type SubscriptionProvider,
} from "@riziro/shared/providers";
import type { ChannelStore } from "../store/channel-store";
import type { StoredChannel } from "../store/stored-channel";
import { describeLoginFailure, TEXTS } from "./texts";

export type Subscriptions = ReturnType<typeof createSubscriptions>;

export interface SubscriptionPorts {
  store: ChannelStore;
  services: SubscriptionServices;
  openAddress(address: string): Promise<void>;
}

interface Asker {
  signal: AbortSignal;
  show(prompt: ChannelLoginPrompt): void;
}

/** A request that begins now must not outlast its token. */
const RENEWAL_MARGIN_MS = 5 * 60_000;

export function createSubscriptions({ store, services, openAddress }: SubscriptionPorts) {
  // An entry lives as long as one sign-in: login refuses a second one for the same provider while
  // it is there, and cancelLogin and close reach the running one through it.
  const logins = new Map<SubscriptionProvider, AbortController>();
  // Keyed by channel id, so requests that arrive together share one run of currentLogin instead of
  // each spending the same refresh token.
  const renewals = createSingleFlight<OAuthCredentials>();
  /** A renewal uses up the stored token, so one that the disk refused is all that is left of the login. */
  const unsaved = new Map<string, { usedUp: string; login: OAuthCredentials }>();

  // Null when the channel is gone, is no longer a subscription or holds no login.
  function storedLogin(channelId: string): OAuthCredentials | null {
    const channel = store.find(channelId);
    return channel && subscriptionOf(channel) ? store.loginOf(channel) : null;
  }

  // The login is written only while the disk still holds the refresh token that it replaced. A
  // failed write does not fail the request: the login waits in unsaved for the next call.
  function keep(channelId: string, provider: SubscriptionProvider, usedUp: string, login: OAuthCredentials): void {
    try {
      // The person may have signed out, or in as somebody else.
      if (storedLogin(channelId)?.refresh === usedUp) store.update(channelId, { apiKey: JSON.stringify(login) });
      unsaved.delete(channelId);
    } catch (error) {
      unsaved.set(channelId, { usedUp, login });
      console.error(`[${TEXTS[provider].name} OAuth] 刷新后的凭据回写失败，将在下次执行前重试:`, error);
    }
  }

  // Must run through renewals, since two runs side by side would both renew with the same refresh
  // token.
  async function currentLogin(channelId: string): Promise<OAuthCredentials> {
    const channel = store.find(channelId);
    const provider = channel && subscriptionOf(channel);
    if (!provider) throw new Error(`渠道不存在: ${channelId}`);
    const stored = store.loginOf(channel);
    if (!stored) throw new Error(TEXTS[provider].noLogin);
    const held = unsaved.get(channelId);
    // A held login counts only while the disk has the token it used up. After a new sign-in the
    // stored token differs, and the stored login wins.
    let login = held?.usedUp === stored.refresh ? held.login : stored;
    // With 4 minutes left the token is renewed now, with 6 it is used as it is.
    if (login.expires - Date.now() <= RENEWAL_MARGIN_MS) {
      try {
        // Spread over the old login, so that a field absent from the new one keeps its value. An
        // unusable answer throws into the catch below.
        login = { ...login, ...checkedLogin(provider, await services.renew(provider, login)) };
      } catch (error) {
        const failure = describeLoginFailure(provider, error);
        // With 3 minutes left a failed renewal is only a warning, and the next request tries
        // again. Once the token has expired, the request fails.
        if (login.expires <= Date.now()) throw new Error(failure);
        console.warn(`[${TEXTS[provider].name} OAuth] 续期失败，继续使用当前凭据: ${failure}`);
      }
    }
    // This also holds for a login taken from unsaved that needed no renewal, so each request tries
    // the disk again until the write succeeds.
    if (login !== stored) keep(channelId, provider, stored.refresh, login);
    return login;
  }

  async function signIn(provider: SubscriptionProvider, { signal, show }: Asker): Promise<string> {
    const tag = `[${TEXTS[provider].name} OAuth]`;
    let answer: unknown;
    try {
      answer = await services.login(provider, signal, (prompt) => {
        show(prompt);
        // Not awaited: the prompt is already shown, so the person can go on without the browser.
        openAddress(prompt.address).catch((error: unknown) => console.warn(`${tag} 打开浏览器失败:`, error));
      });
    } catch (error) {
      if (!signal.aborted) throw new Error(describeLoginFailure(provider, error));
    }
    // Asked after the try, so it covers both an error caused by the abort and a login that was
    // answered in spite of it.
    if (signal.aborted) throw new Error("登录已取消");
    return JSON.stringify(checkedLogin(provider, answer));
  }

  async function signInAndSave(provider: SubscriptionProvider, target: string | ChannelCreateInput, asker: Asker) {
    const { name } = TEXTS[provider];
    const mode = provider === "xai" ? ({ credentialMode: "oauth" } as const) : {};
    const service = { provider, baseUrl: PROVIDER_DIRECTORY[provider].baseUrl, ...mode };
    if (typeof target !== "string") {
      // Checked before the sign-in, so nobody logs in for a channel that would then be refused.
      if (!target?.name?.trim() || !target.models?.some(({ enabled }) => enabled)) {
        throw new Error(`请填写渠道名称并至少启用一个 ${name} 模型`);
      }
      return store.create({ ...target, ...service, apiKey: await signIn(provider, asker) });
    }
    // The default parameter looks the channel up anew at each call. That matters after the
    // sign-in, during which the channel may have been deleted or changed.
    const mayRenew = (channel = store.find(target)) => channel?.provider === provider && !channel.serverManaged;
    if (!mayRenew()) throw new Error(`${name} 渠道不存在或不可重新授权`);
    const apiKey = await signIn(provider, asker);
    if (!mayRenew()) throw new Error(`${name} 渠道已删除或类型改变，请重新选择渠道`);
    return store.update(target, { ...service, apiKey });
  }

  const accessTokenOf = async (channelId: string): Promise<string> =>
    (await renewals.run(channelId, () => currentLogin(channelId))).access;

  return {
    /** Whatever address the channel has been given, its token goes to its own service. */
    async credentialsOf(channelId: string, provider: SubscriptionProvider) {
      const { baseUrl } = PROVIDER_DIRECTORY[provider];
      // currentKey asks again at each call, so a long run gets a renewed token where apiKey would
      // have expired.
      return { provider, baseUrl, apiKey: await accessTokenOf(channelId), currentKey: () => accessTokenOf(channelId) };
    },

    /** A new channel is created only when the person has signed in. */
    async login(
      provider: SubscriptionProvider,
      target: string | ChannelCreateInput,
      asker: Asker,
    ): Promise<StoredChannel> {
      // Nothing is awaited between this check and the set below, so two calls cannot both pass.
      if (logins.has(provider)) throw new Error(`${TEXTS[provider].name} 登录正在进行，请先完成或取消`);
      const running = new AbortController();
      logins.set(provider, running);
      try {
        return await signInAndSave(provider, target, {
          ...asker,
          signal: AbortSignal.any([asker.signal, running.signal]),
        });
      } finally {
        logins.delete(provider);
      }
    },
    // Only aborts. The entry goes when the sign-in has settled, and until then a new login is
    // still refused.
    cancelLogin: (provider: SubscriptionProvider): void => logins.get(provider)?.abort(),

    async modelsOf(provider: SubscriptionProvider): Promise<ChannelModel[]> {
      return (await services.models(provider)).map((model) => ({ ...model, enabled: true, source: "builtin-catalog" }));
    },
    close: (): void => logins.forEach((running) => running.abort()),
  };
}

function checkedLogin(provider: SubscriptionProvider, answer: unknown): OAuthCredentials {
  // JSON.stringify gives no text for undefined, so null takes its place and the parser always gets
  // a string.
  const login = parseOAuthCredentials(JSON.stringify(answer ?? null));
  // The library takes a margin off xAI's time, which may leave none of it.
  if (login && (provider === "xai" || login.expires > Date.now())) return login;
  throw new Error(TEXTS[provider].badAnswer);
}
