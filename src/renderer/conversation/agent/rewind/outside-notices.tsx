/** What turns that go back have begun or done beyond their session: it ends with them, or it stays. */
import type { ReactNode } from "react";
import { Notice } from "../../../ui/notice";
import type { Rewinding } from "./rewind-state";

export function OutsideNotices({ order, plan, result }: Rewinding) {
  const isResend = order.resend !== undefined;
  const { runningChildren, runningCommands = [], leftOutside = [] } = plan;
  const { stillRunning = [] } = result ?? {};
  const stopping = runningCommands.filter((name) => !stillRunning.includes(name));
  const stop = result ? "已经停止" : "会停止";
  return (
    <>
      {Boolean(runningChildren) && (
        <Notice tone="warning" title={`${runningChildren} 个正在工作的子会话${stop}`}>
          它们是这些轮次派出的。{!isResend && "撤销回退后，它们会继续。"}
        </Notice>
      )}
      {stopping.length > 0 && (
        <ListedNotice title={`${stopping.length} 个还在运行的命令${stop}`} items={stopping}>
          它们是这些轮次启动的{isResend ? "。" : "，撤销回退后不会重新启动。"}
          {/* What was written between turns may be the person's as well. */}
          {plan.shadowTurns && `这一轮结束以后它们写过的文件${result ? "可能还在" : "可能会留下"}。`}
        </ListedNotice>
      )}
      {stillRunning.length > 0 && (
        <ListedNotice title={`${stillRunning.length} 个命令没能停止`} items={stillRunning}>
          它们可能还会改动文件。
        </ListedNotice>
      )}
      {leftOutside.length > 0 && (
        <ListedNotice title={`这些${result ? "没有" : "不会"}一起回退`} items={leftOutside}>
          {isResend && !result && "重新发送之后，Agent 可能会再做一次。"}
        </ListedNotice>
      )}
    </>
  );
}

const MOST_LISTED = 8;

function ListedNotice({ title, items, children }: { title: string; items: readonly string[]; children: ReactNode }) {
  // A line that counts one last item would hide nothing.
  const shown = items.length > MOST_LISTED + 1 ? items.slice(0, MOST_LISTED) : items;
  return (
    <Notice tone="warning" title={title}>
      <ul className="list-disc pl-4">
        {shown.map((item, place) => (
          <li key={place}>{item}</li>
        ))}
        {shown.length < items.length && <li>另外 {items.length - shown.length} 项</li>}
      </ul>
      {children}
    </Notice>
  );
}
