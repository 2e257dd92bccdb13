/*
 * Shows in the composer how full the model's context window is, and opens a popover with the
 * figures, a button that starts a compaction and the quota of the plan. The reading and the busy
 * and compacting states come from the session's atoms; the share worked out from the reading feeds
 * the ring, the label and the bar. The ref hasChosen links compact, onOpenChange and takesFocus:
 * it tells a closing by the button from any other.
 */
import type { ContextUsageReading } from "@riziro/shared/messages";
import { useAtomValue, useStore } from "jotai";
import { Shrink } from "lucide-react";
import { useRef, useState } from "react";
import { agentStateOf } from "../../../state/agents";
import { PlanQuota } from "../../../controls/channels/plan-quota-view";
import { Button } from "../../../ui/button";
import { Popover } from "../../../ui/popover";
import { Progress } from "../../../ui/progress";
import { Spinner } from "../../../ui/spinner";
import { ToolChip } from "../../composer/toolbar/tool-chip";
import { startContextCompaction } from "./start-compaction";

interface ContextMeterProps {
  sessionId: string;
  /** Whose plan pays for the session. */
  channelId: string | null | undefined;
  canSend: boolean;
  /** The person has asked for a compaction and wants to go on writing. */
  onChosen(): void;
}

/** From here on an agent may compact by itself at any moment. */
const NEARLY_FULL = 0.7;

const exact = new Intl.NumberFormat("zh-CN");
/**
 * For the chip when the window's size is unknown: 12345 tokens show as 12K.
 */
const brief = new Intl.NumberFormat("en", { notation: "compact" });

/** A tool of the composer: how much of the model's window the session fills, and the way to make room. */
export function ContextMeter({ sessionId, channelId, canSend, onChosen }: ContextMeterProps) {
  const store = useStore();
  const state = agentStateOf(sessionId);
  const reading = useAtomValue(state.contextUsage);
  const isBusy = useAtomValue(state.isBusy);
  const { isCompacting } = useAtomValue(state.stream);
  const [isOpen, setIsOpen] = useState(false);
  // A ref and not state, because takesFocus needs the value at once and nothing drawn depends on
  // it.
  const hasChosen = useRef(false);
  // Has to stay below the hooks, which run with or without a reading.
  if (!reading) return null;

  const { inputTokens, contextWindow } = reading;
  // A window that is 0 or missing gives undefined, not a division by zero. More tokens than the
  // window holds count as full.
  const share = contextWindow ? Math.min(1, inputTokens / contextWindow) : undefined;
  // Never below 1%: 500 of 200000 tokens are 0.25%, which would round to 0. 150000 of them show as
  // 75%.
  const amount = share === undefined ? brief.format(inputTokens) : `${Math.max(1, Math.round(share * 100))}%`;
  const label = isCompacting ? "正在压缩上下文" : `上下文已用 ${amount}`;

  function compact(): void {
    // Set before the popover closes, since takesFocus reads it to decide whether to call onChosen.
    hasChosen.current = true;
    setIsOpen(false);
    // Not awaited: startContextCompaction catches a failed sending itself and shows it as a toast.
    void startContextCompaction(store, sessionId);
  }

  return (
    <Popover
      label="上下文用量"
      side="top"
      align="center"
      isOpen={isOpen}
      onOpenChange={(isOpening) => {
        // Cleared at each change that the popover reports, so that an earlier choice does not
        // count for a later closing.
        hasChosen.current = false;
        setIsOpen(isOpening);
      }}
      takesFocus={() => {
        if (hasChosen.current) onChosen();
        return hasChosen.current;
      }}
      trigger={
        <ToolChip label={label} tooltip={label} icon={isCompacting ? <Spinner /> : <Ring share={share ?? 0} />}>
          <span className="text-muted-foreground tabular-nums">{amount}</span>
        </ToolChip>
      }
    >
      <div className="flex flex-col gap-3">
        <p className="flex justify-between text-control font-medium">
          上下文用量<span className="tabular-nums">{amount}</span>
        </p>
        {share !== undefined && <Progress label="上下文用量" value={share} />}
        <Figures reading={reading} />
        <p className="text-caption text-muted-foreground">
          快用满时会自动压缩：较早的内容换成摘要交给模型，这里的会话记录不变。
        </p>
        <Button
          icon={<Shrink />}
          isBusy={isCompacting}
          disabled={!isCompacting && (isBusy || !canSend)}
          onClick={compact}
        >
          {isCompacting ? "正在压缩..." : isBusy ? "本轮结束后可压缩" : "压缩上下文"}
        </Button>
        <PlanQuota channelId={channelId} className="border-t border-border pt-3" />
      </div>
    </Popover>
  );
}

function Figures({ reading }: { reading: ContextUsageReading }) {
  // Rows whose number is 0 or missing are left out below. The const assertion keeps each row a
  // pair, so that name and tokens have their own types.
  const rows = [
    ["已用", reading.inputTokens],
    ["其中缓存命中", reading.cacheReadTokens],
    ["其中缓存写入", reading.cacheCreationTokens],
    ["模型窗口", reading.contextWindow],
    ["最近一次输出", reading.outputTokens],
  ] as const;
  return (
    <dl className="flex flex-col gap-1 text-caption">
      {rows.map(([name, tokens]) =>
        tokens ? (
          <div key={name} className="flex justify-between">
            <dt className="text-muted-foreground">{name}</dt>
            <dd className="tabular-nums">{exact.format(tokens)} tokens</dd>
          </div>
        ) : null,
      )}
    </dl>
  );
}

function Ring({ share }: { share: number }) {
  // With a pathLength of 1 the dashes are measured in parts of the circle: a share of 0.25 draws a
  // quarter, and the gap of 1 covers the rest. A circle's stroke begins at three o'clock, so the
  // svg is turned back by 90 degrees to begin at the top.
  const circle = { cx: 8, cy: 8, r: 6, fill: "none", strokeWidth: 2.5, pathLength: 1 };
  return (
    <svg viewBox="0 0 16 16" aria-hidden className="-rotate-90">
      <circle {...circle} className="stroke-line" />
      <circle
        {...circle}
        strokeDasharray={`${share} 1`}
        className={share >= NEARLY_FULL ? "stroke-warning" : "stroke-current"}
      />
    </svg>
  );
}
