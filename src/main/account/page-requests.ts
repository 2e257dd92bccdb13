/**
 * What pages ask of the account's service themselves. They name a method and a path that stand on this list; the host
 * adds the token. The service has other paths, which answer with keys in clear.
 */
import { isRecord } from "@riziro/shared";
import type { AccountPageAnswer, AccountPageRequest } from "@riziro/shared/messages";
import * as z from "zod";
import { createOrders, isOrder } from "./orders";
import type { AccountAnswer, AccountRequest, AccountService } from "./service";
import type { Session } from "./session";

/**
 * Each pattern is matched against what follows the common prefix and is anchored at both ends, so
 * an extra segment or parameter makes it fail. For example, credits/usage?limit=100 passes, while
 * limit=1000 has a digit too many. A new page request needs its own entry here, with its method.
 */
const ALLOWED: readonly (readonly [method: AccountPageRequest["method"], path: RegExp])[] = [
  ["GET", /^credits$/],
  ["GET", /^credits\/usage\?limit=\d{1,3}$/],
  ["GET", /^credits\/usage-by-model\?days=\d{1,3}$/],
  ["GET", /^credits\/recharge-config$/],
  ["POST", /^credits\/recharge$/],
  ["GET", /^credits\/recharge\/status\?orderId=[\w.~%!'()*-]+$/],
  ["GET", /^config\/plans$/],
  ["POST", /^subscription\/purchase$/],
  ["GET", /^subscription\/purchase\/status\?orderId=[\w.~%!'()*-]+$/],
  ["POST", /^subscription\/claim-drip$/],
  ["POST", /^redeem$/],
  ["GET", /^api-keys$/],
  ["POST", /^api-keys$/],
  ["PATCH", /^api-keys\/[\w-]+$/],
  ["DELETE", /^api-keys\/[\w-]+$/],
];
const AREA = "/v1/account/";

/**
 * What a page sends is unchecked at run time, so its shape is settled here before the path is
 * looked at. Anything else makes parse throw.
 */
const requestSchema = z.object({
  method: z.enum(["GET", "POST", "PATCH", "DELETE"]),
  path: z.string().max(500),
  body: z.unknown().optional(),
});

/**
 * The prefix has to be tested before the cut, because slice removes twelve characters whatever
 * they are. From /v1/account/credits it leaves credits.
 */
const mayAsk = ({ method, path }: AccountPageRequest) =>
  path.startsWith(AREA) &&
  ALLOWED.some(([allowed, pattern]) => allowed === method && pattern.test(path.slice(AREA.length)));

export interface PageRequestPorts {
  service: AccountService;
  session: Session;
  ordersPath: string;
}

/** Answers undefined when nobody is signed in. Rejects when the service does not answer. */
export function createPageRequests({ service, session, ordersPath }: PageRequestPorts) {
  const orders = createOrders({
    path: ordersPath,
    send: async (request) => {
      const answer = await ask({ method: request.body === undefined ? "GET" : "POST", ...request });
      if (!answer) throw new Error("未登录，请先登录");
      return answer;
    },
  });

  async function ask(request: AccountRequest): Promise<AccountAnswer | undefined> {
    // Taken before the first wait, so that a sign-out or change of account during any of the waits
    // below shows as a different number at the end.
    const generation = session.generation();
    const signedIn = await session.current();
    if (!signedIn) return undefined;
    let answer = await service.ask({ ...request, token: signedIn.accessToken });
    if (answer.status === 401) {
      const renewed = await session.recover(signedIn.accessToken);
      // Without a renewed session the 401 stays the answer, and the page sees that status.
      if (renewed) answer = await service.ask({ ...request, token: renewed.accessToken });
    }
    // What belongs to somebody who has left is nobody else's business.
    return generation === session.generation() ? answer : undefined;
  }

  return async (given: unknown): Promise<AccountPageAnswer | null> => {
    const request = requestSchema.parse(given);
    // Refused before the session is touched, so a path off the list never gets a token.
    if (!mayAsk(request)) throw new Error("页面不能发出这个请求");
    const { method, path, body } = request;
    const signedIn = await session.current();
    if (!signedIn) return null;
    const answer =
      method === "POST" && isOrder(path)
        ? await orders.place(signedIn.accountId, path, body)
        : await ask({ method, path, body });
    if (!answer) return null;
    // The path has no host, so the base address is needed to parse it. searchParams also decodes
    // the id, which has to equal the one stored with the order.
    if (path.includes("/status?orderId="))
      orders.heard(new URL(path, service.baseUrl).searchParams.get("orderId"), answer);
    const { status, isSuccess: ok, data } = answer;
    // Just the listing is stripped. The POST to the same path keeps its data, since that answer is
    // where the new key is shown.
    return { ok, status, data: method === "GET" && path.endsWith("/api-keys") ? withoutKeys(data) : data };
  };
}

/** A key is shown once, when it is made. */
function withoutKeys(data: unknown): unknown {
  if (!isRecord(data) || !Array.isArray(data.keys)) return data;
  // Fields are picked by name rather than removed, so one that the service adds later does not
  // reach the page until it is named here. Entries that are not records are dropped.
  return {
    keys: data.keys.filter(isRecord).map(({ id, name, preview, quotaLimit, quotaUsed, createdAt, lastUsedAt }) => ({
      ...{ id, name, preview, quotaLimit, quotaUsed, createdAt, lastUsedAt },
    })),
  };
}
