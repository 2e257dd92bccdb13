/*
 * Drives the buying of credits or a subscription from the moment an order is placed until its
 * outcome is known. An order goes through placeOrder; its answer either waits in `earlier` for the
 * person's decision or goes on to take(), which makes it `pending`, starts follow() and opens the
 * payment page. follow() asks for the status on a timer, while check() asks once by hand, so
 * either may settle the order first. Two refs carry what a running follow() must read afresh:
 * whether the tab is still open, and which orders were put away.
 */
import { asText } from "@riziro/shared";
import { useStore } from "jotai";
import { useEffect, useRef, useState } from "react";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { refreshAccountRights } from "../../state/account/credits";
import {
  openPaymentPage,
  placeOrder,
  readOrderStatus,
  type PayInfo,
  type PostResult,
} from "../../state/account/requests";

type OrderKind = "credits/recharge" | "subscription/purchase";

interface PendingOrder {
  kind: OrderKind;
  orderId: string;
  /** Names it in what the person is told. */
  label: string;
  /** What they scan to pay. */
  qrcode: string;
  /** Whether the service is still asked about it now and then. */
  isFollowed: boolean;
}

/** The person has ordered the same before, and has not paid yet. */
interface EarlierOrder {
  /**
   * These fields are kept so that both answers remain possible: `result` to go on with the order
   * that exists, `details` to place another one.
   */
  kind: OrderKind;
  label: string;
  details: object;
  result: PostResult;
}

/**
 * With a pause of 5 seconds before each question, 30 questions cover at least 150 seconds, plus
 * the time the answers take.
 */
const QUESTIONS = 30;
const PAUSE_MS = 5_000;

/** One order at a time: placed, paid for somewhere else, and asked about until it is settled or the tab has closed. */
export function usePayment() {
  const store = useStore();
  const isHere = useRef(false);
  // Ids of orders the person has left. follow() goes on for them, but stays silent about an order
  // that ended unpaid or was never settled; a payment is still announced.
  const putAway = useRef(new Set<string>());
  const [pending, setPending] = useState<PendingOrder | null>(null);
  const [earlier, setEarlier] = useState<EarlierOrder | null>(null);
  const [busy, setBusy] = useState<"order" | "check" | null>(null);

  // The flag is set in the effect and not only cleared in its cleanup, because React's strict mode
  // runs the cleanup and then the effect again in development.
  useEffect(() => {
    isHere.current = true;
    return () => void (isHere.current = false);
  }, []);

  // A null status, or any other value, counts as not ended, so the order stays open.
  const hasEnded = (status: string | null) => status === "cancelled" || status === "expired";

  // Waits first and asks afterwards. Any status other than paid, cancelled or expired leads to the
  // next round; when the questions run out, the order stays on display with isFollowed false, and
  // check() can still settle it.
  async function follow(order: PendingOrder): Promise<void> {
    for (let question = 0; question < QUESTIONS; question++) {
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
      if (!isHere.current) return;
      const status = await readOrderStatus(order.kind, order.orderId);
      // Checked a second time because the tab may have closed while the question was under way.
      if (!isHere.current) return;
      if (status === "paid" || hasEnded(status)) {
        // Somebody may have asked by hand, and heard it already.
        setPending((shown) => (shown?.orderId === order.orderId ? null : shown));
        if (hasEnded(status) && putAway.current.has(order.orderId)) return;
        // The rights are read again before the toast, so the balance has been asked for by the
        // time the person is told.
        if (status === "paid") await refreshAccountRights(store);
        if (status === "paid")
          toast.success(`${order.label} ${order.kind === "credits/recharge" ? "已到账" : "已开通"}`, {
            id: order.orderId,
          });
        else toast.error("订单未完成支付", { id: order.orderId });
        return;
      }
    }
    if (putAway.current.has(order.orderId)) return;
    // Only the order that is still shown is changed; by now it may have been settled by hand or
    // replaced.
    setPending((shown) => (shown?.orderId === order.orderId ? { ...shown, isFollowed: false } : shown));
    toast.info("仍在等待支付结果，可稍后刷新额度查看");
  }

  // Turns the answer to an order into what the person sees. A manual payment ends with a message
  // naming whom to contact and never becomes pending, so nothing asks about it.
  async function take(kind: OrderKind, label: string, result: PostResult): Promise<void> {
    if (result.kind === "unauthenticated") return void toast.error("未登录，请先登录");
    if (result.kind === "failed") return void toast.error(result.message ?? "创建订单失败，请稍后重试");
    if (!isHere.current) return;
    const { orderId, payInfo } = result.data;
    const { method, adminWechat, qrcode, payUrl } = (payInfo ?? {}) as PayInfo;
    if (method === "manual") {
      if (typeof adminWechat !== "string" || !adminWechat) {
        return void toast.info("订单已创建，请联系管理员完成支付");
      }
      // A refused clipboard is ignored, since the toast below shows the same text.
      await navigator.clipboard.writeText(adminWechat).catch(() => {});
      return void toast.success(`订单已创建，请联系管理员微信 ${adminWechat} 完成支付`);
    }
    const order = { kind, label, orderId: orderId as string, qrcode: asText(qrcode), isFollowed: true };
    // An order that was left and is now taken up again must be heard of in full, also when it ends
    // unpaid.
    putAway.current.delete(order.orderId);
    setPending(order);
    // Not awaited: the questions run beside the opening of the page, and a page that fails to open
    // does not stop them.
    void follow(order);
    await openPaymentPage(payUrl).catch(() => toast.info("支付页已生成，请在浏览器中完成支付"));
  }

  async function order(kind: OrderKind, label: string, details: object, isAnother = false): Promise<void> {
    // A second order is dropped silently while one is being placed, checked or waiting for
    // payment.
    if (busy || pending) return;
    setBusy("order");
    try {
      const result = await placeOrder(kind, details, isAnother);
      if (result.kind === "success" && result.isEarlierOrder) setEarlier({ kind, label, details, result });
      else await take(kind, label, result);
    } catch (error) {
      if (isHere.current) toast.error("购买失败，请检查网络后重试", { description: failureText(error) });
    }
    setBusy(null);
  }

  return {
    pending,
    busy,
    // Passes on three arguments only, so a caller can't set isAnother here; that is left to
    // orderAnother.
    order: (kind: OrderKind, label: string, details: object) => void order(kind, label, details),

    earlier,
    leaveEarlier: () => setEarlier(null),
    // Uses the stored answer and places nothing new.
    resumeEarlier({ kind, label, result }: EarlierOrder): void {
      setEarlier(null);
      void take(kind, label, result);
    },
    orderAnother({ kind, label, details }: EarlierOrder): void {
      setEarlier(null);
      void order(kind, label, details, true);
    },

    /** The person wants something else. When they pay it after all, they still hear of it. */
    leave(): void {
      if (!pending) return;
      putAway.current.add(pending.orderId);
      setPending(null);
    },

    /** The person has paid, and does not want to wait for the next question. */
    async check(): Promise<void> {
      // Does nothing without a pending order or while another request is busy. A null status or
      // one that is still open leaves the order pending, so the person can ask again.
      if (!pending || busy) return;
      setBusy("check");
      const status = await readOrderStatus(pending.kind, pending.orderId);
      if (status === "paid") {
        await refreshAccountRights(store);
        toast.success("支付已确认，账户权益已刷新", { id: pending.orderId });
      } else if (hasEnded(status)) toast.info("订单已结束，可重新购买", { id: pending.orderId });
      else toast.info(status === null ? "订单状态暂不可用，请重试" : "订单仍待支付");
      if (status === "paid" || hasEnded(status)) setPending(null);
      setBusy(null);
    },
  };
}
