/** What the host says about the Core target that a page made its request for: each family of requests has its texts. */
import {
  CORE_CHAT_CHANNELS,
  CORE_DOMAIN_CHANNELS,
  CORE_MAINTENANCE_CHANNELS,
  CORE_PAYLOAD_CHANNELS,
  CORE_RESOURCE_OPERATIONS,
} from "@riziro/shared/core";
import { isCoreSessionId } from "@riziro/shared/core-target";
import type { RequestName } from "@riziro/shared/messages";

export interface ScopeRule {
  malformed: string;
  /** Another target has been selected since the page asked. */
  stale: string;
  /**
   * Refuses the request while a Core owns the data: requests are not carried to a Core yet, and the desktop's own
   * data never stands in for a Core's. Absent where the handler itself decides who answers.
   */
  outOfReach?: string;
  /** Refuses what belongs to a Core while the desktop serves the data. */
  checkForDesktop?(firstArgument: unknown): void;
  /** Where the scope stands when it is an argument of its own instead of a wrapped last one. */
  position?: number;
}

const resources: ScopeRule = {
  malformed: "Core 资源目标 scope 无效",
  stale: "Core 已切换，资源请求目标已过期",
  outOfReach: "当前 Core 未连接，不能访问资源；不会回退本机",
};

const maintenance: ScopeRule = {
  malformed: "Core 维护请求 scope 无效",
  stale: "Core 已切换，拒绝旧维护请求",
};

const domains: ScopeRule = { ...maintenance, outOfReach: "当前 Core 未连接，无法读取所属领域数据" };

const payloads: ScopeRule = {
  malformed: "Core payload scope 无效或已过期",
  stale: "Core payload scope 无效或已过期",
  outOfReach: "当前 Core 未连接，不能访问会话历史",
  checkForDesktop(sessionId) {
    if (typeof sessionId !== "string" || sessionId === "") throw new Error("会话标识不能为空");
    if (isCoreSessionId(sessionId)) throw new Error("会话不属于当前本机 Core");
  },
};

const chat: ScopeRule = {
  malformed: "Core Chat目标scope无效",
  stale: "Core已切换，Chat请求目标已过期",
  outOfReach: "当前Core未连接，Chat不会回退本机",
  checkForDesktop(first) {
    const conversationId =
      typeof first === "object" && first && "conversationId" in first ? first.conversationId : first;
    if (typeof conversationId === "string" && /^core-chat:[^:]+:./.test(conversationId)) {
      throw new Error("Chat对话所属Core与当前目标不一致");
    }
  },
};

const chatTools: ScopeRule = {
  malformed: "Core 已切换，请重试工具操作",
  stale: "Core 已切换，请重试工具操作",
  outOfReach: "当前 Core 未连接",
};

const families: readonly (readonly [names: Iterable<RequestName>, rule: ScopeRule])[] = [
  [CORE_MAINTENANCE_CHANNELS, maintenance],
  // Some maintenance needs a Core, and so has the stricter rule of the domains.
  [Object.keys(CORE_DOMAIN_CHANNELS) as RequestName[], domains],
  [Object.keys(CORE_RESOURCE_OPERATIONS) as RequestName[], resources],
  [CORE_PAYLOAD_CHANNELS, payloads],
  [CORE_CHAT_CHANNELS, chat],
  [["chat-tool:get-all-tools"], chatTools],
  [["chat-tool:update-state", "chat-tool:update-credentials"], { ...chatTools, position: 2 }],
  [["chat-tool:test"], { ...chatTools, position: 1 }],
];

/** Requests that are absent here never go to a Core. */
export const scopeRules: ReadonlyMap<RequestName, ScopeRule> = new Map(
  families.flatMap(([names, rule]) => Array.from(names, (name) => [name, rule] as const)),
);
