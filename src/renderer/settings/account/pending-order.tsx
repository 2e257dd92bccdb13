/*
 * Shows the order that waits for payment, and asks what to do when the same thing was ordered
 * earlier. All state and actions come from the payment object that the caller passes in, so the
 * card and the question work on the same orders. Only the drawn payment code is kept here.
 */
import { useEffect, useState } from "react";
import { bringIntoView } from "../../lib/bring-into-view";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import type { usePayment } from "./use-payment";

type Payment = ReturnType<typeof usePayment>;

/** What is still to be paid, also when the person has ordered it before. */
export function OpenOrders({ payment }: { payment: Payment }) {
  // While earlier is set, the question stays open. Confirming resumes that order, the alternative
  // places another one from the same object, and cancelling just leaves it.
  const { earlier, leaveEarlier, resumeEarlier, orderAnother } = payment;
  return (
    <>
      <PendingOrderCard payment={payment} />
      {earlier && (
        <Confirmation
          isOpen
          title={`「${earlier.label}」已经下过单`}
          description="上一笔订单还在等待支付，没有再下新的。可以继续支付它；确实还要一份时，再另下一笔。"
          confirmLabel="继续支付"
          alternative={<Button onClick={() => orderAnother(earlier)}>另下一笔</Button>}
          onConfirm={() => resumeEarlier(earlier)}
          onCancel={leaveEarlier}
        />
      )}
    </>
  );
}

/** With the code to scan. */
function PendingOrderCard({ payment }: { payment: Payment }) {
  // Here busy names the running action: "check" spins the query button, "order" disables it, and
  // either one blocks leaving.
  const { pending, busy, check, leave } = payment;
  if (!pending) return null;
  return (
    <section
      ref={bringIntoView}
      aria-label="待支付订单"
      className="flex flex-wrap items-center gap-4 rounded-lg border border-border bg-card p-4 text-control"
    >
      {pending.qrcode && <PaymentCode text={pending.qrcode} />}
      <div className="flex min-w-0 flex-1 basis-48 flex-col items-start gap-2">
        <p className="font-medium">{pending.label} · 等待支付</p>
        <p className="text-caption text-muted-foreground">
          {pending.isFollowed ? "支付后会自动确认" : "支付后请点击下面的按钮查询"}。订单号：{pending.orderId}
        </p>
        <div className="flex flex-wrap gap-2">
          <Button isBusy={busy === "check"} disabled={busy === "order"} onClick={() => void check()}>
            我已支付，立即查询
          </Button>
          <Button kind="quiet" disabled={busy !== null} onClick={leave}>
            先不支付
          </Button>
        </div>
      </div>
    </section>
  );
}

/** The service sends a picture, or the text that belongs into one. */
function PaymentCode({ text }: { text: string }) {
  // A ready picture is used from the first render. Other text starts as "", which renders nothing
  // until the drawing is done.
  const [picture, setPicture] = useState(text.startsWith("data:image/") ? text : "");
  useEffect(() => {
    if (text.startsWith("data:image/")) return;
    let isGone = false;
    // The library is loaded only when there is text to draw. It draws 320 pixels wide for an image
    // shown at 160, which keeps the code sharp on dense screens.
    void import("qrcode")
      .then(({ toDataURL }) => toDataURL(text, { margin: 2, width: 320 }))
      .then((drawn) => !isGone && setPicture(drawn));
    // A drawing that finishes after the text has changed or the card has gone is ignored.
    return () => void (isGone = true);
  }, [text]);
  // A camera needs the light ground also in the dark.
  return picture && <img src={picture} alt="支付二维码" width={160} className="rounded-md bg-white" />;
}
