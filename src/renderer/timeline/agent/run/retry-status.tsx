/*
 * Shows a panel about repeated requests, with a heading that counts down to the next attempt and a
 * history that can be opened. All of it is derived from the retry state on each render, and a
 * clock drives the redrawing while an attempt is pending. An overloaded service gets a badge and
 * advice in place of the bare reason.
 */
import { isServiceBusy } from "@riziro/shared/failures";
import type { RetryAttempt } from "@riziro/shared/messages";
import { TriangleAlert, X } from "lucide-react";
import { useState } from "react";
import type { AgentRetryState } from "../../../state/agents";
import { Badge } from "../../../ui/badge";
import { Disclosure } from "../../../ui/disclosure";
import { Spinner } from "../../../ui/spinner";
import { Arrow } from "../../message/step-line";
import { useClock } from "./use-clock";

/** The provider is being asked again: which attempt it is, when it begins, and why the others failed. */
export function RetryStatus({
  retrying: { currentAttempt, maxAttempts, history, failed },
}: {
  retrying: AgentRetryState;
}) {
  const [isOpen, setIsOpen] = useState(false);
  // Undefined for an empty history, which disables the button and leaves out countdown and list.
  // The last entry has no successor, so it passes the filter below and can be recognized by
  // identity in the list.
  const last = history.at(-1);
  // The last attempt is told twice: when it begins, and when it has failed too.
  const attempts = history.filter(({ attempt }, place) => history[place + 1]?.attempt !== attempt);
  // The clock ticks only while there is a delay to count from and the retries haven't been given
  // up.
  const isCounting = !failed && last !== undefined;
  const now = useClock(isCounting);
  // With a delay of 5 seconds and 1,200 ms gone, 5 - 1.2 = 3.8 is rounded up to 4. The clock's
  // value may be older than a fresh timestamp, and Math.max then keeps the count from exceeding
  // the delay. Once the delay is over the result is zero or negative, which the tests for > 0 read
  // as "under way".
  const countdown = isCounting ? Math.ceil(last.delaySeconds - Math.max(0, now - last.timestamp) / 1000) : 0;
  const isBusy = last !== undefined && isServiceBusy(last);
  // Parts that are false or empty are filtered out before joining. Attempt 2 of 8 with 4 seconds
  // left gives "重试 2/8 · 4秒后继续" and then the reason, unless the badge for a busy service already
  // tells it.
  const heading = [
    `${failed ? "重试失败" : "重试"} ${currentAttempt}/${maxAttempts}`,
    countdown > 0 && `${countdown}秒后继续`,
    !isBusy && last?.reason,
  ];
  return (
    <section className="rounded-md border border-warning/20 bg-warning-soft text-control text-warning tabular-nums">
      <button
        type="button"
        disabled={!last}
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className="flex h-9 w-full items-center gap-2 rounded-md px-3 text-start [&>svg]:size-4 [&>svg]:shrink-0"
      >
        {failed ? <TriangleAlert aria-hidden /> : <Spinner />}
        <span className="min-w-0 flex-1 truncate">{heading.filter(Boolean).join(" · ")}</span>
        {isBusy && <Badge tone="warning">官方服务繁忙</Badge>}
        {last && <Arrow isOpen={isOpen} />}
      </button>
      {isBusy && (
        <p className="px-3 pb-2.5 text-caption">
          模型服务商现在请求过多，与你的网络和设置无关。
          {failed ? "请稍后再发送，" : "Riziro 会自动重试；急用时可以停止，"}
          换一个模型或渠道。
        </p>
      )}
      {isOpen && last && (
        <div className="flex flex-col gap-1.5 border-t border-warning/20 px-3 py-2.5 text-caption select-text">
          尝试历史：
          {attempts.map((attempt, index) => (
            <RetryAttemptEntry key={index} attempt={attempt} isLatest={attempt === last} />
          ))}
          {!failed && (
            <p className="flex items-center gap-1.5 *:size-3.5">
              <Spinner />
              {countdown > 0
                ? `等待 ${countdown} 秒后开始第 ${currentAttempt} 次尝试`
                : `正在进行第 ${currentAttempt} 次尝试...`}
            </p>
          )}
        </div>
      )}
    </section>
  );
}

function RetryAttemptEntry({ attempt, isLatest }: { attempt: RetryAttempt; isLatest: boolean }) {
  // The environment may be absent, and each of its parts too; those without a value get no line.
  const { runtime, platform, model, workspace } = attempt.environment ?? {};
  const surroundings = [
    runtime && `运行时: ${runtime}`,
    platform && `平台: ${platform}`,
    model && `模型: ${model}`,
    workspace && `工作区: ${workspace}`,
  ];
  const time = new Date(attempt.timestamp).toLocaleTimeString("zh-CN", { timeStyle: "medium" });
  // The error message is repeated below only when it says something other than the reason.
  return (
    <div className="wrap-anywhere">
      <p className={isLatest ? "font-semibold" : undefined}>
        <X aria-hidden className="mr-1.5 inline size-3.5 align-text-bottom" />第 {attempt.attempt} 次 ({time}) -{" "}
        {attempt.reason}
      </p>
      {attempt.errorMessage !== attempt.reason && (
        <p className="line-clamp-6 pl-5 font-mono text-muted-foreground">{attempt.errorMessage}</p>
      )}
      {surroundings.filter(Boolean).map((line) => (
        <p key={line} className="pl-5 text-muted-foreground">
          {line}
        </p>
      ))}
      {attempt.stderr && <TechnicalOutput title="显示 stderr 输出">{attempt.stderr}</TechnicalOutput>}
      {attempt.stack && <TechnicalOutput title="显示堆栈跟踪">{attempt.stack}</TechnicalOutput>}
    </div>
  );
}

/**
 * Long output stays behind a disclosure and scrolls within a limited height, so one stack trace
 * can't push the other attempts away.
 */
function TechnicalOutput({ title, children }: { title: string; children: string }) {
  return (
    <div className="pl-5">
      <Disclosure title={title}>
        <pre className="max-h-50 overflow-y-auto font-mono wrap-anywhere whitespace-pre-wrap text-muted-foreground">
          {children}
        </pre>
      </Disclosure>
    </div>
  );
}
