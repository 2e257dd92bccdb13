/** What pages ask of the account's service. The host sends it, and only what stands on its list. */
import { isRecord } from "@riziro/shared";
import type { AccountPageAnswer, AccountPageRequest } from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";

export type PostResult =
  | { kind: "unauthenticated" }
  | { kind: "failed"; message?: string; status?: number }
  /** An earlier order still waits to be paid, and nothing new was ordered. */
  | { kind: "success"; data: Fields; isEarlierOrder?: boolean };
export type Fields = Record<string, unknown>;

export interface PayInfo {
  /** "online", "manual" or another way. */
  method?: unknown;
  adminWechat?: unknown;
  qrcode?: unknown;
  payUrl?: unknown;
}

const ask = ({ path, ...request }: AccountPageRequest): Promise<AccountPageAnswer | null> =>
  desktopAPI.auth.request({ path: `/v1/account/${path}`, ...request });

/** Null when nobody is signed in, and for whatever the service does not answer. */
export async function readAccountData(path: string): Promise<unknown> {
  try {
    const answer = await ask({ method: "GET", path });
    return answer?.ok ? answer.data : null;
  } catch {
    return null;
  }
}

/** Rejects when the service has not answered: then it may have done it all the same. */
export async function sendToAccount(
  method: "POST" | "PATCH" | "DELETE",
  path: string,
  body: object = {},
  isAnotherOrder = false,
): Promise<PostResult> {
  const answer = await ask({ method, path, body, ...(isAnotherOrder && { isAnotherOrder }) });
  if (!answer) return { kind: "unauthenticated" };
  const { ok, status, data, isEarlierOrder = false } = answer;
  if (ok && method === "DELETE") return { kind: "success", data: {} };
  if (!isRecord(data)) {
    if (!ok) return { kind: "failed", status };
    throw new Error("无效的账户响应");
  }
  if (ok) return { kind: "success", data, isEarlierOrder };
  return { kind: "failed", status, ...(typeof data.error === "string" && { message: data.error }) };
}

/** Sends like `sendToAccount`, for whoever only tells the person why it has not worked. */
export async function changeAccount(...request: Parameters<typeof sendToAccount>): Promise<Fields> {
  const result = await sendToAccount(...request);
  if (result.kind === "success") return result.data;
  if (result.kind === "unauthenticated") throw new Error("未登录，请先登录");
  throw new Error(result.message ?? `服务器错误 (${result.status})`);
}

/** An order that nobody can ask about again counts as failed, unless the person pays somebody by hand. */
export async function placeOrder(
  path: "credits/recharge" | "subscription/purchase",
  order: object,
  isAnother: boolean,
): Promise<PostResult> {
  const result = await sendToAccount("POST", path, order, isAnother);
  if (result.kind !== "success") return result;
  const { orderId, payInfo } = result.data;
  const { method } = (payInfo ?? {}) as PayInfo;
  const isKnown = typeof orderId === "string" && orderId.trim() !== "";
  return method === "manual" || isKnown ? result : { kind: "failed" };
}

/** "paid", "cancelled", "expired", or another word while it is open; null when nobody can say. */
export async function readOrderStatus(kind: "credits/recharge" | "subscription/purchase", orderId: string) {
  const data = await readAccountData(`${kind}/status?orderId=${encodeURIComponent(orderId)}`);
  return isRecord(data) && typeof data.status === "string" ? data.status : null;
}

export async function openPaymentPage(address: unknown): Promise<void> {
  if (typeof address === "string" && /^https?:\/\//i.test(address)) await desktopAPI.openExternal(address);
}
