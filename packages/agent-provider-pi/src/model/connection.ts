import type { SimpleStreamOptions } from "@earendil-works/pi-ai";
import type { RunCredentials } from "@riziro/agent-core/contract";
import { wordsForLibrary } from "@riziro/agent-core/errors";
import { HttpFailure, type HttpClient } from "@riziro/desktop/network";
import { LONGEST_WAIT_MS, longestSilenceMs, type Patience } from "@riziro/agent-core/patience";
import { modelAsked, serviceLine } from "@riziro/model-client";
import { isRecord } from "@riziro/shared";
import { ServiceRefusal, writeFailure, type ServiceFailure } from "@riziro/shared/failures";
import {
  describeProvider,
  isAnthropicAddress,
  requestHeaders,
  sentKey,
  SIGN_IN_AGAIN,
  withoutKey,
} from "@riziro/shared/providers";
import type { DescribedModel } from "./describe-model";
import { createHostFetch } from "./host-fetch";
import { encodeReasoning, forceResponsesReasoningEffort } from "./reasoning";

/** How one query reaches its model. */
export interface Connection {
  key: string;
  /** Laid over the library's own for every request, also for those that summarise. */
  requestOptions: Pick<SimpleStreamOptions, "fetch" | "headers" | "onPayload" | "timeoutMs" | "transport">;
  /** What has really happened, for the library's words about the newest request's failure. It can be stored and shown. */
  explain(failure: string): string;
}

export function createConnection(
  credentials: RunCredentials,
  { entry, reasoning, hasOpenEnd }: DescribedModel,
  { http, patience, productVersion }: { http: HttpClient; patience?: Patience; productVersion: string },
): Connection {
  const { provider } = credentials;
  const key = sentKey(provider, credentials.apiKey);
  if (!key) {
    const { shortName } = describeProvider(provider) ?? {};
    throw new Error(`${shortName ? `${shortName} ` : ""}API Key 缺失，请在渠道设置中填写 API Key`);
  }
  const timeoutMs = longestSilenceMs(provider);
  /** Of the newest request. The makers' clients would change the words, or drop them. */
  let lastFailure: string | undefined;

  function noted(error: unknown): unknown {
    if (error instanceof ServiceRefusal) lastFailure = writeFailure(ofSubscription(error.failure));
    else if (error instanceof HttpFailure) lastFailure = wordsForLibrary(error);
    else return error;
    return new Error(lastFailure);
  }

  /** The service's own words speak of a key, and the person has none to mend. */
  const ofSubscription = (failure: ServiceFailure): ServiceFailure =>
    failure.kind === "wrong-key" && credentials.currentKey
      ? { ...failure, kind: "login-expired", words: `订阅服务不再接受这次登录，${SIGN_IN_AGAIN}` }
      : failure;

  const line = serviceLine(credentials.through?.(http) ?? http);
  const hostFetch = createHostFetch(patience?.clientOver(line, modelAsked) ?? line, { timeoutMs, explain: noted });
  let lastKey = key;

  const fetch: typeof globalThis.fetch = async (address, options) => {
    lastFailure = undefined;
    if (!credentials.currentKey) return hostFetch(address, options);
    // A turn may last longer than the token with which it began.
    lastKey = await credentials.currentKey().catch((error: unknown) => {
      lastFailure = (error as Error).message;
      throw error;
    });
    const headers = new Headers(options?.headers);
    headers.set("authorization", `Bearer ${lastKey}`);
    return hostFetch(address, { ...options, headers });
  };

  const headers: SimpleStreamOptions["headers"] = {
    ...(entry.api === "anthropic-messages" && {
      // The library's own, where the service takes it only in the other header.
      "x-api-key": null,
      // Gateways refuse the names of what is tried out elsewhere.
      ...(!isAnthropicAddress(entry.baseUrl) && { "anthropic-beta": null }),
    }),
    ...requestHeaders(
      entry.api === "openai-codex-responses" ? "openai-responses" : entry.api,
      credentials,
      productVersion,
    ),
  };

  return {
    key,
    requestOptions: {
      fetch,
      headers,
      onPayload(body) {
        if (entry.api !== "openai-codex-responses") {
          return encodeReasoning(hasOpenEnd ? withoutLimit(body) : body, entry.api, reasoning);
        }
        const forced = forceResponsesReasoningEffort(body, entry.id, reasoning.level);
        return credentials.isFastMode ? { ...(forced as object), service_tier: "priority" } : forced;
      },
      // That of the makers' clients. Ours has limits of its own, and may wait for the network.
      timeoutMs: timeoutMs + LONGEST_WAIT_MS,
      // A WebSocket would go around `fetch`, and so around the proxy.
      transport: "sse",
    },
    explain: (failure) => lastFailure ?? withoutKey(failure, lastKey),
  };
}

function withoutLimit(body: unknown): unknown {
  if (!isRecord(body)) return body;
  const { max_tokens: _, max_completion_tokens: _1, max_output_tokens: _2, ...others } = body;
  return others;
}
