/** What the library knows of the services that people subscribe to: how one signs in, stays signed in, and asks. */
import { AsyncLocalStorage } from "node:async_hooks";
import { createServer } from "node:net";
import type { Api, AuthPrompt, Model } from "@earendil-works/pi-ai";
import type { RunCredentials } from "@riziro/agent-core/contract";
import { describeFailure } from "@riziro/agent-core/errors";
import { HttpFailure, type HttpClient } from "@riziro/desktop/network";
import { textsIn } from "@riziro/shared";
import type { ChannelLoginPrompt } from "@riziro/shared/messages";
import type { OAuthCredentials, SubscriptionProvider } from "@riziro/shared/providers";
import { loadCatalog, loadSubscriptionProvider } from "./library/load";
import { createConnection } from "./model/connection";
import { describeModel } from "./model/describe-model";
import { createHostFetch } from "./model/host-fetch";

export interface SubscriptionServices {
  /** The answers are the service's word, and are not checked here. */
  login(
    provider: SubscriptionProvider,
    signal: AbortSignal,
    show: (prompt: ChannelLoginPrompt) => void,
  ): Promise<unknown>;
  renew(provider: SubscriptionProvider, login: OAuthCredentials): Promise<unknown>;
  models(provider: SubscriptionProvider): Promise<{ id: string; name: string }[]>;
  /** One question outside any session. */
  ask(question: SubscriptionQuestion): Promise<string>;
}

interface SubscriptionQuestion {
  credentials: RunCredentials & { provider: SubscriptionProvider };
  model: string;
  system: string;
  user: string;
  signal: AbortSignal;
}

const TIME_LIMIT_MS = 30_000;
/** Where ChatGPT sends the browser when the person has agreed. */
const CALLBACK_PORT = 1455;

export function createSubscriptionServices(http: HttpClient, productVersion: string): SubscriptionServices {
  const fetch = createHostFetch(http, { timeoutMs: TIME_LIMIT_MS });
  const oauthOf = async (provider: SubscriptionProvider) => (await loadSubscriptionProvider(provider)).auth.oauth!;

  return {
    async login(provider, signal, show) {
      if (provider === "openai-codex") await assertCallbackIsFree();
      const oauth = await oauthOf(provider);
      signal.throwIfAborted();
      return withFetch(fetch, () =>
        oauth.login({
          signal,
          prompt: (prompt) => answer(prompt, signal),
          notify(event) {
            if (signal.aborted) return;
            if (event.type === "auth_url") show({ address: event.url });
            if (event.type === "device_code") show({ address: event.verificationUri, userCode: event.userCode });
          },
        }),
      );
    },

    async renew(provider, login) {
      const oauth = await oauthOf(provider);
      /** The library makes a failure of its own of it, which does not say whether anybody was reached. */
      let failure: unknown;
      const own = createHostFetch(http, { timeoutMs: TIME_LIMIT_MS, explain: (error) => (failure = error) });
      return withFetch(own, () => oauth.refresh({ type: "oauth", ...login }, AbortSignal.timeout(TIME_LIMIT_MS))).catch(
        (error: unknown) => {
          throw failure instanceof HttpFailure ? failure : error;
        },
      );
    },

    async models(provider) {
      const { getBuiltinModels } = await loadCatalog();
      // The newest stand last there.
      return (getBuiltinModels(provider) as Model<Api>[]).map(({ id, name }) => ({ id, name })).reverse();
    },

    async ask({ credentials, model, system, user, signal }) {
      const described = await describeModel({ model, credentials });
      const connection = createConnection(credentials, described, { http, productVersion });
      const { streamSimple, normalizeContext } = await loadSubscriptionProvider(credentials.provider);
      const reply = await streamSimple(
        { ...described.entry, provider: credentials.provider } as never,
        normalizeContext({ systemPrompt: system, messages: [{ role: "user", content: user, timestamp: Date.now() }] }),
        { ...connection.requestOptions, apiKey: connection.key, signal, maxRetries: 0 },
      ).result();
      if (reply.stopReason === "error" || reply.stopReason === "aborted") {
        throw new Error(describeFailure(connection.explain(reply.errorMessage?.trim() || "请求未完成")).message);
      }
      return textsIn(reply.content).join("");
    },
  };
}

/** Nobody types an answer: the browser brings it, or the login is given up. */
async function answer(prompt: AuthPrompt, cancel: AbortSignal): Promise<string> {
  if (prompt.type === "select") return "browser";
  const over = AbortSignal.any(prompt.signal ? [cancel, prompt.signal] : [cancel]);
  if (!over.aborted) await new Promise((resolve) => over.addEventListener("abort", resolve));
  throw new Error("登录已取消");
}

/** The library would wait for ever, while the person's consent goes to whoever listens there. */
async function assertCallbackIsFree(): Promise<void> {
  const server = createServer();
  const host = process.env["PI_OAUTH_CALLBACK_HOST"] || "127.0.0.1";
  await new Promise<void>((resolve, reject) => {
    server.once("error", () => reject(new Error(`本机的 ${CALLBACK_PORT} 端口被其他程序占用，请关闭它后重新登录`)));
    server.listen(CALLBACK_PORT, host, () => server.close(() => resolve()));
  });
}

const borrowedFetch = new AsyncLocalStorage<typeof fetch>();
const plainFetch = globalThis.fetch;
let borrowers = 0;

/** The library's logins know only the global `fetch`, which goes around the person's proxy. Nobody else's is changed. */
async function withFetch<Result>(own: typeof fetch, work: () => Promise<Result>): Promise<Result> {
  if (borrowers++ === 0) globalThis.fetch = (...request) => (borrowedFetch.getStore() ?? plainFetch)(...request);
  try {
    return await borrowedFetch.run(own, work);
  } finally {
    if (--borrowers === 0) {
      globalThis.fetch = plainFetch;
      borrowedFetch.disable();
    }
  }
}
