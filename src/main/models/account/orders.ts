/**
 * An order costs money, so it is placed once: each has a key, under which the service knows it again. The key is on the
 * disk before the order leaves, and serves until the service says what has become of it, also after a restart.
 */
import { randomUUID } from "node:crypto";
import { createJsonDocument } from "@riziro/storage/files";
import { createSingleFlight } from "@riziro/storage/work";
import { isRecord } from "@riziro/shared";
import * as z from "zod";
import type { AccountAnswer, AccountRequest } from "./service";

const orderSchema = z.object({
  key: z.string(),
  accountId: z.string(),
  path: z.string(),
  /** As it was sent. */
  body: z.string(),
  createdAt: z.number(),
  /** The service has taken it, and the person has been told how to pay. */
  isPlaced: z.boolean().default(false),
  /** Orders that somebody is paid for by hand may have none. */
  orderId: z.string().optional(),
});
type Order = z.infer<typeof orderSchema>;

interface Wanted {
  accountId: string;
  path: string;
  body: unknown;
  /** The person has heard that the same order is still open, and wants this one too. */
  isAnother: boolean;
}

interface OrderAnswer extends AccountAnswer {
  /** The same order is still open, so nothing new has been ordered. */
  isEarlier: boolean;
}

/** In the name of whoever orders. Undefined once they have left. */
type Send = (
  request: Pick<AccountRequest, "method" | "path" | "body" | "headers">,
) => Promise<AccountAnswer | undefined>;

/** Where the service tells what has become of an order. */
const STATUS_PATHS: Readonly<Record<string, string>> = {
  "/v1/account/credits/recharge": "/v1/account/credits/recharge/status",
  "/v1/account/subscription/purchase": "/v1/account/subscription/purchase/status",
};
const LONGEST_OPEN_MS = 24 * 3600_000;
const SETTLED = ["paid", "cancelled", "expired"];

export const isOrder = (path: string): boolean => Object.hasOwn(STATUS_PATHS, path);

export function createOrders(file: string) {
  const document = createJsonDocument<Order[]>({ path: file, parse: z.array(orderSchema).parse, initial: () => [] });
  const placings = createSingleFlight<OrderAnswer | null>();
  const openOrders = () => document.read().value.filter(({ createdAt }) => Date.now() - createdAt < LONGEST_OPEN_MS);
  const forget = (key: string) => document.write(openOrders().filter((order) => order.key !== key));

  async function isSettled({ path, orderId }: Order, send: Send): Promise<boolean> {
    if (!orderId) return false;
    const answer = await send({ path: `${STATUS_PATHS[path]}?orderId=${encodeURIComponent(orderId)}` });
    // The service does not know it any more, so nobody can pay it.
    if (answer?.status === 404) return true;
    if (!answer?.isSuccess) throw new Error("上一笔订单的状态暂时无法确认，请稍后重试");
    return isRecord(answer.data) && SETTLED.includes(String(answer.data.status));
  }

  async function place({ accountId, path, body, isAnother }: Wanted, send: Send): Promise<OrderAnswer | null> {
    const text = JSON.stringify(body);
    let order = openOrders().find((one) => one.accountId === accountId && one.path === path && one.body === text);
    if (order?.isPlaced && (isAnother || (await isSettled(order, send)))) {
      forget(order.key);
      order = undefined;
    }
    if (!order) {
      order = { key: randomUUID(), accountId, path, body: text, createdAt: Date.now(), isPlaced: false };
      document.write([...openOrders(), order]);
    }
    const { key, isPlaced: isEarlier } = order;
    const answer = await send({ method: "POST", path, body, headers: { "idempotency-key": key } });
    if (!answer) return null;
    const { orderId, payInfo } = isRecord(answer.data) ? answer.data : {};
    const hasId = typeof orderId === "string" && orderId.trim() !== "";
    if (answer.isSuccess && (hasId || (isRecord(payInfo) && payInfo.method === "manual"))) {
      const placed = { isPlaced: true, ...(hasId && { orderId }) };
      document.write(openOrders().map((one) => (one.key === key ? { ...one, ...placed } : one)));
    } else if (answer.status >= 400 && answer.status < 500 && answer.status !== 408 && answer.status !== 409) {
      // The order was refused, so nothing has been ordered.
      forget(key);
    }
    return { ...answer, isEarlier };
  }

  return {
    /**
     * Rejects when nobody knows whether the order has arrived. The same order, given again, is then the same one. Null
     * when whoever orders has left.
     */
    place: (order: Wanted, send: Send) =>
      placings.run(JSON.stringify([order.accountId, order.path, order.body]), () => place(order, send)),

    /** The service has said what has become of an order. */
    heard(orderId: string | null, { isSuccess, data }: AccountAnswer): void {
      const order = openOrders().find((one) => one.orderId === orderId);
      if (order && isSuccess && isRecord(data) && SETTLED.includes(String(data.status))) forget(order.key);
    },
  };
}
