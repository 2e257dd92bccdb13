/*
 * Shows the balance of an account, sells more credits and lists what was used. The three sections
 * load their data separately, so each can be missing or fail without the others. Answers arrive
 * untyped and are checked field by field before they are drawn. A payment is started here but
 * followed by usePayment, whose state is shared between the list of open orders and the recharge
 * button.
 */
import { isRecord } from "@riziro/shared";
import { useStore } from "jotai";
import { useState } from "react";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import {
  creditsStateOf,
  creditsText,
  cycleShare,
  cycleText,
  refreshAccountCredits,
  shownCredits,
  sourcesText,
} from "../../state/account/credits";
import { changeAccount, type Fields } from "../../state/account/requests";
import { useAppSetting, updateAppSettingsAtom } from "../../state/settings/app-settings";
import { Button } from "../../ui/button";
import { Progress } from "../../ui/progress";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { StatusNotice } from "../../ui/status-notice";
import { Switch } from "../../ui/switch";
import { OpenOrders } from "./pending-order";
import { useAccountData } from "./use-account-data";
import { useBalance } from "./use-balance";
import { usePayment } from "./use-payment";

/** What the account has left for models, where it went, and how there is more of it. */
export function CreditsTab() {
  return (
    <div className="flex flex-col gap-6">
      <Balance />
      <Recharge />
      <Usage />
    </div>
  );
}

function Balance() {
  const store = useStore();
  const { credits, isReading, read } = useBalance();
  const isInSidebar = useAppSetting("showCreditsInSidebar");
  // Holds the day of the claim instead of a flag, so what was claimed on Monday no longer matches
  // on Tuesday and the button is free again at the next render. It is not stored and starts empty
  // on each mount.
  const [claimedOn, setClaimedOn] = useState("");
  // The day in local time, without the hour, so that two moments of one day compare as equal.
  const today = new Date().toDateString();
  const isClaimed = claimedOn === today;
  const claim = useAction("每日积分没能领取", async () => {
    // Without an answer it may have been given all the same.
    await changeAccount("POST", "subscription/claim-drip").finally(() => refreshAccountCredits(store));
    // Runs only after a successful claim. When it fails the button stays usable, though the
    // balance has been read again.
    setClaimedOn(today);
    toast.success("已领取今天的积分");
  });

  // Credits are tested before isReading, so a refresh leaves the old balance standing and only the
  // button shows that something is going on.
  return (
    <SettingGroup
      title="余额"
      actions={
        <Button isBusy={isReading} onClick={read}>
          刷新
        </Button>
      }
    >
      {credits ? (
        <div className="flex flex-col gap-3 p-4 text-control">
          <p className="text-title font-semibold tabular-nums">{creditsText(credits.balance)}</p>
          <Progress label="本周期剩余" value={cycleShare(credits)} isWarning={creditsStateOf(credits) !== "normal"} />
          <p className="text-muted-foreground">{cycleText(credits)}</p>
          <p className="text-caption text-muted-foreground">
            {sourcesText(credits)} | 累计使用: {creditsText(credits.consumed)}
          </p>
        </div>
      ) : (
        <StatusNotice
          message={isReading ? "正在读取积分余额…" : "积分余额暂时无法读取"}
          isLoading={isReading}
          onRetry={read}
        />
      )}
      <SettingRow label="每日积分" description="有套餐的成员每天可以领取一次">
        <Button
          isBusy={claim.isBusy}
          disabled={isClaimed || credits?.membershipTier === "free"}
          onClick={() => claim.run()}
        >
          {isClaimed ? "已领取" : "领取"}
        </Button>
      </SettingRow>
      <SettingRow label="在侧边栏显示积分">
        <Switch
          checked={isInSidebar}
          onChange={(showCreditsInSidebar) => void store.set(updateAppSettingsAtom, { showCreditsInSidebar })}
        />
      </SettingRow>
    </SettingGroup>
  );
}

/**
 * Labels for the known ways to pay; one that is not listed here appears under the name the service
 * gave it.
 */
const PAY_TYPES: Readonly<Record<string, string>> = { wxpay: "微信支付", alipay: "支付宝", manual: "联系管理员" };

function Recharge() {
  const payment = usePayment();
  const { data, reload } = useAccountData("credits/recharge-config");
  const [amount, setAmount] = useState<string | null>(null);
  const [payType, setPayType] = useState<string | null>(null);
  // Must stay below the hooks, which React needs to run in the same order at each render.
  if (data === undefined) return null;
  // An answer of another shape gives three undefined values. No amounts remain then, and the
  // section shows its notice with a retry.
  const { amounts, payTypes, creditsPerRmb } = isRecord(data) ? data : {};
  // Drops what cannot be charged: [10, 0, "50", 100] becomes [10, 100].
  const choices = Array.isArray(amounts) ? amounts.filter((one) => typeof one === "number" && one > 0) : [];
  // Without a list of ways WeChat Pay is the only one offered.
  const ways = Array.isArray(payTypes) ? payTypes.filter((one) => typeof one === "string") : ["wxpay"];
  // The choice works with text, so a picked "50" becomes 50 here. Until something is picked the
  // first amount on offer holds. With no amounts this is NaN, but then neither the choice nor the
  // button is drawn.
  const chosen = Number(amount ?? choices[0]);
  const way = payType ?? ways[0]!;
  const label = `充值 ¥${chosen}`;
  // While an order is pending the button is disabled, so a second one cannot be started from here.
  // The credits to expect are worked out from the chosen amount: ¥50 at 10 credits each puts 500
  // through shownCredits.
  return (
    <>
      <OpenOrders payment={payment} />
      <SettingGroup title="充值">
        {choices.length === 0 ? (
          <StatusNotice message="充值暂时不可用" onRetry={reload} />
        ) : (
          <>
            <SettingRow
              label="金额"
              description={
                typeof creditsPerRmb === "number" && `到账 ${creditsText(shownCredits(chosen * creditsPerRmb))} 积分`
              }
            >
              <SegmentedChoice
                options={choices.map((one) => ({ value: String(one), label: `¥${one}` }))}
                value={String(chosen)}
                onChange={setAmount}
              />
            </SettingRow>
            <SettingRow label="支付方式">
              <SegmentedChoice
                options={ways.map((one) => ({ value: one, label: PAY_TYPES[one] ?? one }))}
                value={way}
                onChange={setPayType}
              />
              <Button
                kind="primary"
                disabled={payment.pending !== null}
                isBusy={payment.busy === "order"}
                onClick={() => payment.order("credits/recharge", label, { amountRmb: chosen, payType: way })}
              >
                充值
              </Button>
            </SettingRow>
          </>
        )}
      </SettingGroup>
    </>
  );
}

function Usage() {
  const byModel = useAccountData("credits/usage-by-model?days=30").data;
  const usage = useAccountData("credits/usage?limit=30").data;
  // Null means that the answer was no list, an empty array that nothing was used; Nothing words
  // the two differently.
  const models = Array.isArray(byModel) ? byModel.filter(isRecord) : null;
  const logs = isRecord(usage) && Array.isArray(usage.logs) ? usage.logs.filter(isRecord) : null;
  // Both groups wait for both answers, so they appear together and not one after the other.
  if (usage === undefined || byModel === undefined) return null;
  // Rows are keyed by their place, as no id is read from these records. That suits rows which hold
  // no state of their own.
  return (
    <>
      <SettingGroup title="30 天内各模型的用量">
        {!models?.length ? (
          <Nothing isUnknown={models === null} />
        ) : (
          models.map((model, place) => (
            <SettingRow key={place} label={String(model.modelId)} description={requestsText(model)}>
              <span className="tabular-nums">{amountText(model)}</span>
            </SettingRow>
          ))
        )}
      </SettingGroup>
      <SettingGroup title="最近的消费">
        {!logs?.length ? (
          <Nothing isUnknown={logs === null} />
        ) : (
          logs.map((log, place) => (
            <SettingRow
              key={place}
              label={String(log.modelId ?? log.description ?? "")}
              description={typeof log.createdAt === "number" && new Date(log.createdAt).toLocaleString()}
            >
              <span className="tabular-nums">{amountText(log)}</span>
            </SettingRow>
          ))
        )}
      </SettingGroup>
    </>
  );
}

const Nothing = ({ isUnknown }: { isUnknown: boolean }) => (
  <p className="px-4 py-3 text-control text-muted-foreground">{isUnknown ? "暂时无法读取" : "还没有用量"}</p>
);
/**
 * Tested by type and not by truth, so an amount of 0 is shown as a number and just a missing one
 * as a dash.
 */
const amountText = ({ amount }: Fields) => (typeof amount === "number" ? creditsText(shownCredits(amount)) : "—");
/**
 * Gives false when there is no count, which React draws as nothing.
 */
const requestsText = ({ requests }: Fields) => typeof requests === "number" && `${requests} 次请求`;
