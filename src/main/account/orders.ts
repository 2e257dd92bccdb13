/**
 * An order costs money, so it is placed once: each has a key, under which the service knows it again. The key is on the
 * disk before the order leaves, and serves until the service says what has become of it, also after a restart.
 */
import { randomUUID } from "node:crypto";
import { createJsonDocument } from "@riziro/session-store/files";
import { createSingleFlight } from "@riziro/session-store/work";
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
  /** Absent until the service has answered. */
  orderId: z.string().optional(),
});
type Order = z.infer<typeof orderSchema>;

/** Whoever orders, and how that reaches the service in their name. */
interface Buyer {
  accountId: string;
  send(request: Pick<AccountRequest, "method" | "path" | "body" | "headers">): Promise<AccountAnswer>;
}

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
  const placings = createSingleFlight<AccountAnswer>();
  const openOrders = () => document.read().value.filter(({ createdAt }) => Date.now() - createdAt < LONGEST_OPEN_MS);
  const forget = (key: string) => document.write(openOrders().filter((order) => order.key !== key));

  async function isSettled({ path, orderId }: Order, { send }: Buyer): Promise<boolean> {
    if (!orderId) return false;
    const answer = await send({ path: `${STATUS_PATHS[path]}?orderId=${encodeURIComponent(orderId)}` });
    // The service does not know it any more, so nobody can pay it.
    if (answer.status === 404) return true;
    if (!answer.isSuccess) throw new Error("上一笔订单的状态暂时无法确认，请稍后重试");
    return isRecord(answer.data) && SETTLED.includes(String(answer.data.status));
  }

  async function place(buyer: Buyer, path: string, body: unknown): Promise<AccountAnswer> {
    const { accountId, send } = buyer;
    const text = JSON.stringify(body);
    let order = openOrders().find((one) => one.accountId === accountId && one.path === path && one.body === text);
    if (order && (await isSettled(order, buyer))) {
      forget(order.key);
      order = undefined;
    }
    if (!order) {
      order = { key: randomUUID(), accountId, path, body: text, createdAt: Date.now() };
      document.write([...openOrders(), order]);
    }
    const { key } = order;
    const answer = await send({ method: "POST", path, body, headers: { "idempotency-key": key } });
    const orderId = isRecord(answer.data) ? answer.data.orderId : undefined;
    if (answer.isSuccess && typeof orderId === "string" && orderId.trim()) {
      document.write(openOrders().map((one) => (one.key === key ? { ...one, orderId } : one)));
    } else if (answer.status >= 400 && answer.status < 500 && answer.status !== 408 && answer.status !== 409) {
      // It was refused, so nothing has been ordered.
      forget(key);
    }
    return answer;
  }

  return {
    /** Rejects when nobody knows whether the order has arrived. The same order, given again, is then the same one. */
    place: (buyer: Buyer, path: string, body: unknown) =>
      placings.run(JSON.stringify([buyer.accountId, path, body]), () => place(buyer, path, body)),

    /** The service has said what has become of an order. */
    heard(orderId: string | null, { isSuccess, data }: AccountAnswer): void {
      const order = openOrders().find((one) => one.orderId === orderId);
      if (order && isSuccess && isRecord(data) && SETTLED.includes(String(data.status))) forget(order.key);
    },
  };
}
