/**
 * How models are asked that the account pays for. Chat, titles and the runtimes form their requests as for any provider;
 * on its way each gets a token that holds, and what the account's service refuses is told in words for the person.
 */
import type { HttpAnswer, HttpClient, HttpRequest } from "@riziro/desktop/network";
import { protocolAdapters } from "@riziro/model-client";
import { messageOf, parseJson } from "@riziro/shared";
import { ACCOUNT_SIGNED_OUT, ACCOUNT_UNREACHABLE, MODELS_PATH, OUT_OF_CREDITS } from "@riziro/shared/account";
import { withoutKey } from "@riziro/shared/providers";
import type { AccountSession, MemberSession } from "./keeper";

type Through = (http: HttpClient) => HttpClient;

interface RoutePorts {
  session: Pick<MemberSession, "current" | "recover" | "member">;
  /** Whose questions they are: a turn outlasts a sign-out, and the next member does not pay for it. */
  accountId: string;
  /** Chat's questions have places of their own; the others keep the paths of their protocols. */
  path: "messages" | "chat" | "root";
}

const REFUSAL_BYTES = 256 * 1024;
const ownPaths = Object.values(protocolAdapters).map(({ ownPath }) => ownPath.source);
const PROTOCOL_PATH = new RegExp(`(?:${ownPaths.join("|")}).*$`);
const OWN_CREDENTIALS = /^(?:authorization|x-api-key|x-goog-api-key|api-key)$/i;

export function routeThroughAccount({ session, accountId, path }: RoutePorts): Through {
  function addressOf(url: string, root: string): string {
    if (path !== "root") return `${root}/${path}`;
    // Google's protocol has the key among the parameters.
    const asked = PROTOCOL_PATH.exec(url)?.[0]
      .replace(/([?&])key=[^&]*&?/, "$1")
      .replace(/[?&]$/, "");
    return root + (asked ?? "");
  }
  /** Whoever is still signed in has only to wait for the service. */
  const nobody = () =>
    session.member()?.teamAccountId === accountId
      ? refusal(503, ACCOUNT_UNREACHABLE)
      : refusal(401, ACCOUNT_SIGNED_OUT);
  return (http) => ({
    ...http,
    async send(request) {
      const signedIn = await session.current().catch(() => undefined);
      if (signedIn?.accountId !== accountId) return nobody();
      const form = ({ baseUrl, bearer }: AccountSession): HttpRequest => ({
        ...request,
        url: addressOf(request.url, baseUrl + MODELS_PATH),
        headers: {
          ...Object.fromEntries(Object.entries(request.headers ?? {}).filter(([name]) => !OWN_CREDENTIALS.test(name))),
          authorization: `Bearer ${bearer}`,
        },
      });
      const answer = await http.send(form(signedIn));
      if (answer.status < 300) return answer;
      if (answer.status !== 401) return explained(answer, signedIn);
      await answer.readText(REFUSAL_BYTES);
      const renewed = await session.recover(signedIn);
      request.signal?.throwIfAborted();
      if (!renewed) return nobody();
      const second = await http.send(form(renewed));
      if (second.status < 300) return second;
      return second.status === 401 ? refusal(401, ACCOUNT_SIGNED_OUT) : explained(second, renewed);
    },
  });
}

/** The key or the address that the account has given leads nowhere any more. What else is refused lies in the request. */
const leadsNowhere = (status: number) => status >= 500 || [401, 403, 404].includes(status);

/** For models that are asked at their provider, with a key that the account has given. It may have taken them back. */
export function routeDirectly(throughAccount: Through, mayGoThrough: () => Promise<boolean>): Through {
  let hasLeft = false;
  return (http) => ({
    ...http,
    async send(request) {
      if (hasLeft) return throughAccount(http).send(request);
      let answer: HttpAnswer | undefined;
      let failure: unknown;
      try {
        answer = await http.send(request);
        if (!leadsNowhere(answer.status)) return answer;
      } catch (error) {
        if (request.signal?.aborted) throw error;
        failure = error;
      }
      hasLeft = await mayGoThrough().catch((error: unknown) => {
        console.warn("[渠道管理] 直连失败后的 Relay 渠道同步失败:", messageOf(error));
        return false;
      });
      request.signal?.throwIfAborted();
      if (hasLeft) {
        console.info("[渠道管理] 上游直连失败，已切换到 Relay 重试");
        answer?.readText(0).catch(() => {}); // nobody reads it, and it would hold its connection
        return throughAccount(http).send(request);
      }
      if (answer) return answer;
      throw failure;
    },
  });
}

async function explained(answer: HttpAnswer, { bearer }: AccountSession): Promise<HttpAnswer> {
  const { text: said } = await answer.readText(REFUSAL_BYTES);
  const text = withoutKey(said, bearer);
  const shortage = creditsShortageIn(text, answer.status);
  // With 402, whatever the service has chosen: no runtime tries that again.
  return shortage === undefined
    ? whole(answer.status, answer.headers, text)
    : refusal(402, `${OUT_OF_CREDITS}：${shortage}`);
}

/** Whether a refusal means that the account's credits are used up, and what the service says of it. */
function creditsShortageIn(text: string, status: number): string | undefined {
  const isProvidersBalance = /insufficient\s+account\s+balance/i.test(text);
  const isCredits =
    !isProvidersBalance &&
    /额度不足|预扣费|平台额度|insufficient[\s_]*(?:credits|quota|balance)|[$＄]\s*\d/i.test(text);
  if (status !== 402 && !(status === 403 && isCredits)) return undefined;
  return wordsIn(text) ?? "账户额度不足，请联系管理员充值";
}

function wordsIn(text: string): string | undefined {
  const { message, error } = Object(parseJson(text)) as { message?: unknown; error?: unknown };
  const words = [message, Object(error).message, error].find((value) => typeof value === "string" && value.trim());
  return (words as string | undefined)?.replaceAll(/["\\\n]/g, " ").slice(0, 300);
}

/** In the form that all protocols share. */
const refusal = (status: number, message: string): HttpAnswer =>
  whole(
    status,
    { "content-type": "application/json" },
    JSON.stringify({ type: "error", error: { type: "account_error", message } }),
  );

function whole(status: number, headers: HttpAnswer["headers"], text: string): HttpAnswer {
  const { "content-length": _, "transfer-encoding": _1, ...others } = headers;
  async function* body() {
    yield new TextEncoder().encode(text);
  }
  return {
    status,
    headers: others,
    body: body(),
    readText: async (maximumBytes) => ({ text: text.slice(0, maximumBytes), isComplete: text.length <= maximumBytes }),
  };
}
