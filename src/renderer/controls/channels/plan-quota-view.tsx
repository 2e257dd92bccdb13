/*
 * Shows what is left of a channel's plan, as a chip beside its name or as a section with a row for
 * each limit. Both read the quota and the refresh state from useChannelPlanQuota, and share the
 * refresh button and the threshold for the warning colour.
 */
import type { PlanQuotaWindow } from "@riziro/shared/messages";
import { RefreshCw } from "lucide-react";
import { IconButton } from "../../ui/icon-button";
import { Progress } from "../../ui/progress";
import { Tooltip } from "../../ui/tooltip";
import {
  formatPlanQuotaTooltip,
  formatQuotaReset,
  remainingOf,
  useChannelPlanQuota,
} from "../../state/channels/plan-quota";

/**
 * The threshold itself counts as low: 20 warns, 21 does not.
 */
const isLow = ({ remainingPercent }: PlanQuotaWindow) => remainingPercent <= 20;

/** A word beside a channel's name: the limit that is nearest. */
export function PlanQuotaChip({ channelId }: { channelId: string }) {
  const { quota, refreshing, refresh } = useChannelPlanQuota(channelId);
  // The smallest remainder wins: of 60, 15 and 40 it is 15. toSorted works on a copy, so the
  // quota's own order stays as it is for PlanQuota. Without a quota, or with no windows in it,
  // nearest is undefined.
  const [nearest] = quota?.windows.toSorted((one, other) => one.remainingPercent - other.remainingPercent) ?? [];
  // During a refresh the chip stays even with no figure to show, so that its progress can be seen.
  if (!nearest && !refreshing) return null;
  // Clicks on the refresh button stop at the span around it, so they do not reach a clickable
  // parent.
  return (
    <span className="group/quota flex shrink-0 items-center gap-0.5 text-caption text-muted-foreground">
      {nearest && (
        <Tooltip text={formatPlanQuotaTooltip(quota!)}>
          <span className={`tabular-nums ${isLow(nearest) ? "text-warning" : ""}`}>剩余 {remainingOf(nearest)}</span>
        </Tooltip>
      )}
      <span
        onClick={(event) => event.stopPropagation()}
        className={`-my-1 flex ${refreshing ? "" : "opacity-0 group-hover/quota:opacity-100 focus-within:opacity-100"}`}
      >
        <RefreshButton refreshing={refreshing} refresh={refresh} />
      </span>
    </span>
  );
}

/** Every limit of the channel's plan, or why they are not known. */
export function PlanQuota({ channelId, className = "" }: { channelId: string | null | undefined; className?: string }) {
  const { quota, refreshing, refresh } = useChannelPlanQuota(channelId);
  // A quota without windows is still drawn, since its message may say why there are none.
  if (!quota && !refreshing) return null;
  return (
    <section aria-label="订阅额度" className={`flex flex-col gap-2 ${className}`}>
      <div className="-my-1 flex items-center justify-between gap-2">
        <h4 className="one-line font-medium">{quota?.planName ?? "订阅额度"}</h4>
        <RefreshButton refreshing={refreshing} refresh={refresh} />
      </div>
      {quota?.windows.map((quotaWindow, place) => (
        <QuotaWindowRow key={place} quotaWindow={quotaWindow} />
      ))}
      {quota?.message && <p className="text-caption wrap-anywhere text-muted-foreground">{quota.message}</p>}
    </section>
  );
}

function QuotaWindowRow({ quotaWindow }: { quotaWindow: PlanQuotaWindow }) {
  // The bar is left out only when showProgress is false; a window that does not mention it gets
  // one.
  const { label, remainingPercent, resetAt, showProgress = true } = quotaWindow;
  // When this is empty, the dot before it is dropped as well.
  const reset = formatQuotaReset(resetAt);
  return (
    <div className="flex flex-col gap-1">
      <p className="flex justify-between gap-3 text-caption text-muted-foreground">
        <span className="shrink-0">{label}</span>
        <span className={`text-right tabular-nums ${isLow(quotaWindow) ? "text-warning" : ""}`}>
          {remainingOf(quotaWindow)} 剩余{reset && ` · ${reset}`}
        </span>
      </p>
      {showProgress && <Progress label={label} value={remainingPercent / 100} isWarning={isLow(quotaWindow)} />}
    </div>
  );
}

/**
 * The label changes along with the busy state, so the button also says in words that a refresh is
 * running.
 */
function RefreshButton({ refreshing, refresh }: { refreshing: boolean; refresh(): void }) {
  const label = refreshing ? "刷新中" : "刷新额度";
  return <IconButton label={label} icon={<RefreshCw />} size="small" isBusy={refreshing} onClick={refresh} />;
}
