/*
 * Sells plans and VIP, and redeems codes. The price list and the person's balance are read
 * separately: the first decides whether there are cards to show, the second which plan is marked
 * as current and whether buying is allowed. A purchase goes through one payment object, which the
 * open orders above the cards share. Redeeming stands apart from all this and works even when the
 * prices cannot be read.
 */
import { useAtomValue, useStore } from "jotai";
import { useState } from "react";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { accountAtom } from "../../state/account/account";
import { refreshAccountRights } from "../../state/account/credits";
import { sendToAccount } from "../../state/account/requests";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { StatusNotice } from "../../ui/status-notice";
import { TextField } from "../../ui/text-field";
import { OpenOrders } from "./pending-order";
import { readPlans, type Plan } from "./plans";
import { useAccountData } from "./use-account-data";
import { useBalance } from "./use-balance";
import { usePayment } from "./use-payment";

type Cycle = "monthly" | "yearly";
const cycles: readonly { value: Cycle; label: string }[] = [
  { value: "monthly", label: "按月" },
  { value: "yearly", label: "按年" },
];

export function SubscriptionTab() {
  // Called once for the tab and passed down, so an order placed from a card appears in OpenOrders
  // and blocks further purchases.
  const payment = usePayment();
  const { data, reload } = useAccountData("config/plans");
  const { hasCredits } = useAtomValue(accountAtom);
  const { credits, isReading, read: readBalance } = useBalance();
  // Who does not know what they have would buy it twice. Without credits there is no plan yet.
  const isUnclear = hasCredits && credits === null;
  const [cycle, setCycle] = useState<Cycle>("monthly");
  // Either the catalogue or a string with the reason; the rendering below tells them apart by
  // typeof.
  const offer = read(data);

  // Buying Plus by the year sends product "plan", plan "plus" and cycle "yearly". No amount goes
  // along, so the displayed price is not part of the order. VIP sends the chosen cycle too, though
  // its price is shown without one.
  const buy = (product: string, plan: string, label: string) =>
    payment.order("subscription/purchase", label, { product, plan, cycle, payType: "wxpay" });
  // One open order or running payment action blocks all purchases, and so does reading the
  // balance, since the current plan may be about to change.
  const isBlocked = payment.pending !== null || payment.busy !== null || isReading || isUnclear;
  return (
    <div className="flex flex-col gap-6">
      <OpenOrders payment={payment} />
      {isUnclear && (
        <SettingGroup>
          <StatusNotice
            message={isReading ? "正在读取当前套餐…" : "当前套餐暂时无法读取，读到之后才能购买"}
            isLoading={isReading}
            onRetry={readBalance}
          />
        </SettingGroup>
      )}
      {data === undefined ? (
        <StatusNotice isLoading message="正在读取套餐…" />
      ) : typeof offer === "string" ? (
        <SettingGroup>
          <StatusNotice message={offer} onRetry={reload} />
        </SettingGroup>
      ) : (
        <>
          <section aria-label="套餐" className="flex flex-col gap-3">
            <SegmentedChoice aria-label="付费周期" options={cycles} value={cycle} onChange={(next) => setCycle(next)} />
            <div className="grid grid-cols-1 gap-3 @lg:grid-cols-2">
              {offer.plans.map((plan) => (
                <PlanCard
                  key={plan.id}
                  plan={plan}
                  cycle={cycle}
                  isOwn={!isUnclear && (credits?.membershipTier ?? "free") === plan.id}
                  isBlocked={isBlocked}
                  onBuy={() => buy("plan", plan.id, `${plan.name} 套餐`)}
                />
              ))}
            </div>
          </section>
          <SettingGroup title="VIP">
            <SettingRow
              label={`VIP ¥${offer.vip.price}`}
              description={`模型价格 ${Math.round(offer.vip.discount * 100) / 10} 折，每日另加 ${offer.vip.extraDrip} 积分`}
            >
              <Button disabled={isBlocked} onClick={() => buy("vip", "vip", "VIP")}>
                开通
              </Button>
            </SettingRow>
          </SettingGroup>
        </>
      )}
      <Redeem />
    </div>
  );
}

/** The price list, or why there is none. */
function read(data: unknown) {
  // While the data is undefined the tab shows its loading notice first, so this text is seen only
  // for null.
  if (data === null || data === undefined) return "套餐暂时无法读取";
  try {
    return readPlans(data);
  } catch (error) {
    // The messages thrown by readPlans are written for display and reach the notice unchanged.
    return (error as Error).message;
  }
}

interface PlanCardProps {
  plan: Plan;
  cycle: Cycle;
  /**
   * Also turns the button from buying into renewing; the plan a person has can be bought again.
   */
  isOwn: boolean;
  isBlocked: boolean;
  onBuy(): void;
}

function PlanCard({ plan, cycle, isOwn, isBlocked, onBuy }: PlanCardProps) {
  const { id, name, features, isFeatured } = plan;
  // The yearly price is the whole amount for a year, not a monthly share.
  const price = cycle === "monthly" ? plan.monthlyRmb : plan.yearlyRmb;
  return (
    <article
      aria-label={name}
      className={`flex flex-col gap-2 rounded-lg border bg-card p-4 text-control ${isFeatured ? "border-primary" : "border-border"}`}
    >
      <header className="flex items-center gap-2">
        <h3 className="font-semibold">{name}</h3>
        {isOwn ? <Badge tone="success">当前套餐</Badge> : isFeatured && <Badge tone="primary">推荐</Badge>}
      </header>
      <p className="text-title font-semibold">
        ¥{price}
        <span className="text-caption font-normal text-muted-foreground"> / {cycle === "monthly" ? "月" : "年"}</span>
      </p>
      <ul className="flex-1 text-muted-foreground">
        {features.map((feature) => (
          <li key={feature}>{feature}</li>
        ))}
      </ul>
      {id !== "free" && (
        <Button kind={isFeatured ? "primary" : "ordinary"} disabled={isBlocked} onClick={onBuy}>
          {isOwn ? "续订" : "购买"} {name}
        </Button>
      )}
    </article>
  );
}

function Redeem() {
  const store = useStore();
  const [code, setCode] = useState("");
  const [isBusy, setIsBusy] = useState(false);

  async function redeem(): Promise<void> {
    const typed = code.trim();
    // The button shows its busy state, but Enter in the field calls this directly, so a second
    // request has to be stopped here.
    if (isBusy) return;
    if (!typed) return void toast.error("请输入兑换码");
    setIsBusy(true);
    try {
      const result = await sendToAccount("POST", "redeem", { code: typed });
      // Refusals arrive as a result kind, while the catch below handles what was thrown. In both
      // cases the typed code stays in the field for another try.
      if (result.kind === "unauthenticated") toast.error("未登录，请先登录");
      else if (result.kind === "failed") toast.error(result.message ?? "兑换失败");
      else {
        // Refreshed before the toast, whose default text says that plan and credits are already up
        // to date.
        await refreshAccountRights(store);
        const { description } = result.data;
        toast.success(typeof description === "string" && description ? description : "兑换成功！套餐与积分已刷新");
        setCode("");
      }
    } catch (error) {
      toast.error("兑换失败，请检查网络后重试", { description: failureText(error) });
      // A request that threw may still have reached the service and used the code, so the rights
      // are read again here too.
      await refreshAccountRights(store);
    }
    setIsBusy(false);
  }
  return (
    <SettingGroup title="兑换">
      <SettingRow label="兑换码">
        <TextField
          placeholder="输入兑换码"
          value={code}
          onChange={setCode}
          onKeyDown={(event) => {
            // Enter that confirms a word in an input method must not send the code.
            if (event.key === "Enter" && !event.nativeEvent.isComposing) void redeem();
          }}
        />
        <Button disabled={!code.trim()} isBusy={isBusy} onClick={() => void redeem()}>
          {isBusy ? "兑换中..." : "兑换"}
        </Button>
      </SettingRow>
    </SettingGroup>
  );
}
