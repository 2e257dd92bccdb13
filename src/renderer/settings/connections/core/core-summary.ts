/*
 * Builds a line such as "工作室 · 已连接 · 2 个远程内核" from the target state: name, condition and, if there
 * are any, the number of remote targets. Without a current target it gives a loading text.
 */
import type { CoreTargetSnapshot } from "@riziro/shared";
import { currentTarget } from "../../../state/core-target/core-rules";

const texts = { connected: "已连接", error: "连接异常", connecting: "未连接", disconnected: "未连接" };

/** With what the window works, and how many others there are. */
export function coreSummary(state: CoreTargetSnapshot): string {
  const target = currentTarget(state);
  if (!target) return "正在读取内核状态";
  // Here the desktop does the work itself, so that is said in place of a connection status.
  const isDesktop = target.kind === "local" && target.executionOwner === "legacy";
  const others = state.targets.filter(({ kind }) => kind === "remote").length;
  return [
    target.name,
    isDesktop ? "桌面直接运行" : texts[target.status],
    ...(others > 0 ? [`${others} 个远程内核`] : []),
  ].join(" · ");
}
