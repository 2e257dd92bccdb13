/**
 * What pages ask of the account's service themselves. They name a method and a path that stand on this list; the host
 * adds the token. The service has other paths, which answer with keys in clear.
 */
import { isRecord, messageOf } from "@riziro/shared";
import { ACCOUNT_UNREACHABLE } from "@riziro/shared/account";
import type { AccountPageAnswer, AccountPageRequest } from "@riziro/shared/messages";
import * as z from "zod";
import type { MemberSession } from "./keeper";
import type { AskAsMember } from "./member-requests";
import { createOrders, isOrder } from "./orders";
import type { AccountAnswer } from "./service";

/**
 * Each pattern is tried on what follows AREA, query included, and is anchored at both ends.
 * "/v1/account/credits/usage?limit=50" is tried as "credits/usage?limit=50" and passes;
 * limit=1000, a second parameter, or POST with the same path matches no entry.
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
/** The person must not believe that nothing has happened. */
const UNANSWERED = "没有收到团队服务器的回答。它可能已经照办，请先看看结果";
const UNANSWERED_ORDER = "没有收到团队服务器的回答。重试会继续同一笔订单，不会重复下单";

/**
 * Parsing throws on a wrong shape and drops fields that are not named here, so only these four go
 * further.
 */
const requestSchema = z.object({
  method: z.enum(["GET", "POST", "PATCH", "DELETE"]),
  path: z.string().max(500),
  body: z.unknown().optional(),
  isAnotherOrder: z.boolean().default(false),
});

const mayAsk = ({ method, path }: Pick<AccountPageRequest, "method" | "path">) =>
  path.startsWith(AREA) &&
  ALLOWED.some(([allowed, pattern]) => allowed === method && pattern.test(path.slice(AREA.length)));

interface PageRequestPorts {
  ask: AskAsMember;
  session: MemberSession;
  ordersPath: string;
}

/** Answers undefined when nobody is signed in. Rejects when the service does not answer. */
export function createPageRequests({ ask, session, ordersPath }: PageRequestPorts) {
  const orders = createOrders(ordersPath);
  return async (given: unknown): Promise<AccountPageAnswer | null> => {
    const request = requestSchema.parse(given);
    if (!mayAsk(request)) throw new Error("页面不能发出这个请求");
    const { method, path, body, isAnotherOrder } = request;
    // Read before the await below, because a renewal takes time and somebody else may sign in
    // meanwhile. If both ids are known and differ, the question was the former member's and the
    // answer is null.
    const asking = session.member()?.teamAccountId;
    const accountId = (await session.current())?.accountId;
    if (accountId === undefined || (asking && asking !== accountId)) return null;
    // No await lies between the check above and this line, so the generation belongs to the
    // accountId just checked. Each send passes it on.
    const askedIn = session.generation();
    async function send(request: Parameters<AskAsMember>[0]): Promise<AccountAnswer | undefined> {
      try {
        return await ask(request, askedIn);
      } catch (error) {
        console.warn(`[认证] 请求失败 (${path}):`, messageOf(error));
        // A GET changes nothing, so it can simply be called unreachable. The other methods may
        // have taken effect before the answer was lost, and an order has words of its own about
        // trying again.
        const words = method === "GET" ? ACCOUNT_UNREACHABLE : isOrder(path) ? UNANSWERED_ORDER : UNANSWERED;
        throw new Error(words, { cause: error });
      }
    }
    if (method === "POST" && isOrder(path)) {
      const order = { accountId, path, body, isAnother: isAnotherOrder };
      // The orders get send itself, so their requests carry the same generation and fail with the
      // same words as a plain one.
      const placed = await orders.place(order, send);
      return (
        placed && { ok: placed.isSuccess, status: placed.status, data: placed.data, isEarlierOrder: placed.isEarlier }
      );
    }
    const answer = await send({ method, path, body });
    if (!answer) return null;
    if (path.includes("/status?orderId=")) {
      // Asking for an order's status also tells the orders what became of it. URLSearchParams
      // decodes the id: "a%2Fb" in the path arrives as "a/b".
      orders.heard(new URLSearchParams(path.split("?")[1]).get("orderId"), answer);
    }
    const { status, isSuccess: ok, data } = answer;
    return { ok, status, data: method === "GET" && path.endsWith("/api-keys") ? withoutKeys(data) : data };
  };
}

/** A key is shown once, when it is made. */
function withoutKeys(data: unknown): unknown {
  // Anything but a list of keys passes unchanged, such as an error text. In a list, fields are
  // picked by name, so one that the service adds later does not reach the page.
  if (!isRecord(data) || !Array.isArray(data.keys)) return data;
  return {
    keys: data.keys.filter(isRecord).map(({ id, name, preview, quotaLimit, quotaUsed, createdAt, lastUsedAt }) => ({
      id,
      name,
      preview,
      quotaLimit,
      quotaUsed,
      createdAt,
      lastUsedAt,
    })),
  };
}
