/** A Core keeps copies of automations in their projects, and a queue of notices. What may be asked about them. */
import { isRecord } from "../foreign-input";
import type { AutomationMaintenanceRequest } from "../messages/types/automation";

const operations: readonly unknown[] = [
  "feishu_destinations",
  "mirrors",
  "mirror_inspect",
  "mirror_restore",
  "mirror_resolve",
  "mirrors_retry",
  "outbox",
  "notification_retry",
];

const needs = (isFine: boolean, refusal: string) => {
  if (!isFine) throw new Error(refusal);
};

/** `generation` is that of the connection to whoever runs the automations now. */
export function readMaintenanceRequest(given: unknown, generation: number): AutomationMaintenanceRequest {
  if (!isRecord(given) || !operations.includes(given.operation)) throw new Error("无效的 Automation 维护操作");
  needs([undefined, generation].includes(given.coreGeneration as undefined), "Core 已切换，请重新检查后操作");
  return given as unknown as AutomationMaintenanceRequest;
}

/** What writes over something names what the person has seen. */
export function assertMaintainable(request: AutomationMaintenanceRequest): void {
  const { operation, coreGeneration, workspaceId, expectedHash, id } = request;
  const isDecision = operation === "mirror_restore" || operation === "mirror_resolve";
  const isRetry = operation === "notification_retry";
  needs(coreGeneration !== undefined || !(isDecision || isRetry), "请先读取当前 Core 状态");
  needs(typeof workspaceId === "string" || !operation.startsWith("mirror_"), "项目工作区不能为空");
  needs(typeof expectedHash === "string" || !isDecision, "请先检查项目副本并提供当前哈希");
  needs(typeof id === "string" || !isRetry, "通知标识不能为空");
}
