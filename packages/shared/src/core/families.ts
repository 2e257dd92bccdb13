/**
 * What a Core may serve in the desktop's place comes in families. The row of a message names its family; what goes for
 * all of a family (who may ask, and what is said when it cannot be) stands here.
 */
import { isCoreSessionId } from "../core-target/session-id";

/** How a Core serves one request. */
export interface CoreService {
  readonly family: CoreFamilyName;
  /** What the Core calls it. */
  readonly operation?: string | undefined;
  /** A capability that the Core must have besides those of the family. */
  readonly needs?: string;
  /** Where the page's Core target stands when it is an argument of its own; else it comes wrapped, as the last one. */
  readonly scopeAt?: number;
  /** The answer is a record of this kind, or a list of them: its `id` is one that pages know under another name. */
  readonly answers?: NamedRecord;
  /** The first argument that the Core gets is a session: it goes only to the Core whose session it is. */
  readonly about?: "session";
  /** Such a request needs this machine's dialogs, clipboard or files, and is answered here whoever owns the data. */
  readonly byDesktop?: true;
  /** Such a request can mean files of this desktop as well: a Core is meant only when it names one of its sessions. */
  readonly byName?: true;
}

/** What a Core and the pages of a desktop call differently, so that nobody takes one Core's for another's. */
export type NamedRecord = "session" | "conversation" | "automation";

interface CoreFamily {
  readonly malformed: string;
  /** Another target has been selected since the page asked. */
  readonly stale: string;
  /**
   * The Core that owns the data cannot be asked; the desktop's own data never stands in for it. Absent where the
   * handler itself decides who answers.
   */
  readonly outOfReach?: string;
  /** The words for the Core on this machine, when it is not ready. */
  readonly notReadyHere?: string;
  /** Refuses what belongs to a Core while the desktop serves the data. */
  readonly checkForDesktop?: (firstArgument: unknown) => void;
  /** What a Core must be capable of to serve the operation. */
  readonly capabilities?: (
    operation: string,
    offered: readonly string[],
    args: readonly unknown[],
  ) => readonly string[];
  /** What can be said on the way to the Core and back. Without it, the family's requests are not carried to one. */
  readonly carried?: CarriedTexts;
  /** A refusal that begins with this tells the page that nothing was sent, so it may safely send another way. */
  readonly refusalPrefix?: string;
  /** The Core has taken the request on when it answers: that must be heard, whatever was selected meanwhile. */
  readonly isHeardLate?: boolean;
}

interface CarriedTexts {
  /** Absent where a request without a target means the selected one. */
  readonly unscoped?: string;
  readonly incapable: (missing: string, operation: string) => string;
  /** Another Core, or another connection to it, was there before the answer. */
  readonly switched: string;
  /** The words when not even the question has gone out. */
  readonly unsent?: string;
  /** The request names what belongs to another Core. */
  readonly foreign?: string;
  /** The Core may no longer do what it has answered. */
  readonly withdrawn?: string;
  /** The request answers "false" then: what the person has answered was settled before. */
  readonly settled?: { readonly "remote-core": string; readonly "local-core": string };
}

const maintenance: CoreFamily = {
  malformed: "Core 维护请求 scope 无效",
  stale: "Core 已切换，拒绝旧维护请求",
};

const profile: CoreFamily = {
  ...maintenance,
  outOfReach: "当前 Core 未连接，无法读取所属领域数据",
  carried: {
    incapable: (_, operation) => `当前 Core 未向本连接开放领域操作：${operation}`,
    switched: "Core 连接已切换，忽略旧领域响应",
  },
};

const ofSessions = { malformed: "Core 会话目标 scope 无效", stale: "Core 已切换，请重新操作" };

/** Sessions and what belongs to them. Every Core has them. */
const session = {
  ...ofSessions,
  outOfReach: "当前 Core 未连接，不能访问会话；不会回退本机",
  notReadyHere: "本地Core未就绪",
  carried: {
    incapable: (_, operation) => `当前 Core 不支持此操作：${operation}`,
    switched: "Core 已切换，忽略旧会话响应",
  },
} satisfies CoreFamily;

const NO_REMOTE_CORE = "当前远程内核未连接";
const NO_REMOTE_SESSION = "当前远程会话不可用";
const NOT_ITS_PLAN = "计划审批不属于当前远程Core";

/** Neither the Core's answer nor its log could be heard. */
export const MAYBE_SENT = "不确定消息是否送达";

export const UNSAFE_STOP = "当前 Core 或运行未提供安全的按轮停止能力，请更新 Core 或等待运行同步";

/** By what is missing, and by the operation where two need the same. */
const chatRefusals: Readonly<Record<string, string>> = {
  chat: "当前Core不支持Chat，请更新Core；不会回退本机",
  "chat:submit-request chat.requests.v1": "当前Core不支持持久Chat请求；不会回退旧入口",
  "chat:request-status chat.requests.v1": "当前Core不支持Chat请求状态查询",
  "chat.stop.run.v1": UNSAFE_STOP,
  "chat.tools.v1": "当前Core不支持Chat工具；不会发送工具请求",
  "chat.plugins": "当前Core不支持Chat插件；不会发送插件请求",
};

const automation = {
  ...ofSessions,
  outOfReach: "当前远程Core未连接，不能访问Automation",
  carried: {
    ...session.carried,
    foreign: "Automation或关联会话不属于当前Core",
    switched: "Core已切换，忽略旧Automation响应",
  },
} satisfies CoreFamily;

const chat = {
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
  capabilities(_, __, [request]) {
    const { enabledToolIds, pluginRuntimeKey } = (request ?? {}) as Record<string, unknown>;
    const hasTools = Array.isArray(enabledToolIds) && enabledToolIds.length > 0;
    return ["chat", ...(hasTools ? ["chat.tools.v1"] : []), ...(pluginRuntimeKey ? ["chat.plugins"] : [])];
  },
  carried: {
    unscoped: "Core Chat请求缺少目标scope",
    incapable: (missing, operation) =>
      chatRefusals[`${operation} ${missing}`] ?? chatRefusals[missing] ?? `当前Core不支持Chat操作：${operation}`,
    switched: "Core已切换，忽略旧Core Chat响应",
  },
} satisfies CoreFamily;

const families = {
  /** Storage, backups and the access to the profile. */
  maintenance,
  /** What a Core does with the person's data: search, memory, visualizations, worktrees. */
  domain: { ...profile, capabilities: (operation: string) => [`domain.${operation}.v1`] },
  /** The person's profile, which every Core has and may guard with a password. */
  profile,
  /** MCP servers, Skills and presets. A later Core lists its operations one by one. */
  resource: {
    malformed: "Core 资源目标 scope 无效",
    stale: "Core 已切换，资源请求目标已过期",
    outOfReach: "当前 Core 未连接，不能访问资源；不会回退本机",
    capabilities: (operation: string, offered: readonly string[]) =>
      offered.includes("resources.operations.v1")
        ? ["resources.manage", `resource:${operation}`]
        : ["resources.manage"],
    carried: {
      unscoped: "Core 资源请求缺少目标 scope",
      incapable: (missing: string, operation: string) =>
        `当前 Core 不支持${missing === "resources.manage" ? ` ${missing}` : `资源操作: ${operation}`}；不会回退本机`,
      switched: "Core 已切换，忽略旧 Core 资源响应",
      withdrawn: "Core 资源权限已变化，忽略旧资源响应",
    },
  },
  /** The full content of a session's messages. */
  history: {
    malformed: "Core payload scope 无效或已过期",
    stale: "Core payload scope 无效或已过期",
    outOfReach: "当前 Core 未连接，不能访问会话历史",
    checkForDesktop(sessionId: unknown) {
      if (typeof sessionId !== "string" || sessionId === "") throw new Error("会话标识不能为空");
      if (isCoreSessionId(sessionId)) throw new Error("会话不属于当前本机 Core");
    },
    carried: {
      unscoped: "Core payload 请求缺少scope",
      incapable: (_: string, operation: string) => `当前 Core 不支持此操作：${operation}`,
      switched: "Core 已切换，拒绝旧payload请求",
    },
  },
  session,
  /** Files that have to lie on this machine, to be opened or shown by their address. */
  "files-here": { ...ofSessions, outOfReach: "文件在另一台设备上，不能在这台电脑上打开" },
  /** As sessions, where a copy of the file will do. */
  "copied-file": session,
  /** As sessions, for what is no answer but a task taken on. */
  "session-submission": {
    ...session,
    outOfReach: NO_REMOTE_CORE,
    carried: {
      ...session.carried,
      foreign: "远程 Agent 会话不属于当前 Core",
      unsent: "Core已切换，拒绝向旧目标发送",
    },
    isHeardLate: true,
  },
  "session-creation": {
    ...session,
    outOfReach: NO_REMOTE_CORE,
    carried: { ...session.carried, switched: "Core已切换，忽略旧会话创建响应" },
  },
  /** What stands in its record. */
  "session-change": {
    ...session,
    outOfReach: NO_REMOTE_SESSION,
    carried: { ...session.carried, foreign: NO_REMOTE_SESSION },
  },
  "session-plan": {
    ...session,
    outOfReach: NOT_ITS_PLAN,
    carried: {
      ...session.carried,
      foreign: NOT_ITS_PLAN,
      settled: { "remote-core": "远程计划审批已失效或归属不匹配", "local-core": "Core计划审批已失效" },
    },
  },
  "workspace-deletion": {
    ...session,
    outOfReach: NO_REMOTE_CORE,
    carried: { ...session.carried, switched: "Core已切换，工作区删除结果请在原Core查询" },
  },
  goal: {
    ...session,
    outOfReach: NO_REMOTE_CORE,
    carried: {
      ...session.carried,
      foreign: "Goal会话不属于当前Core",
      switched: "Core已切换，忽略旧Goal响应",
    },
  },
  /** A Core's own channels, with the keys that it keeps. */
  channel: {
    ...session,
    outOfReach: "当前远程内核未连接，不能管理渠道",
    carried: { ...session.carried, switched: "Core已切换，忽略旧渠道响应" },
  },
  "channel-catalog": {
    ...session,
    outOfReach: "当前内核未连接，不能读取模型目录",
    carried: { ...session.carried, switched: "Core已切换，忽略旧模型目录" },
  },
  planning: {
    ...ofSessions,
    outOfReach: "当前 Core 未连接，不能访问任务/日程",
    capabilities: () => ["planning"],
    carried: {
      foreign: "Planning 会话不属于当前 Core",
      incapable: () => "当前 Core 尚不支持任务/日程，请更新 Core；不会回退到本机数据",
      switched: "Core 已切换，忽略旧 Core 的任务/日程响应",
    },
  },
  automation,
  /** An automation's copies in projects, and its notices. */
  "automation-maintenance": {
    ...automation,
    outOfReach: "当前 Core 未连接，不能维护 Automation",
    capabilities: (operation: string) =>
      operation === "feishu_destinations" ? ["automation.feishu_destinations.v1"] : [],
    carried: {
      ...automation.carried,
      incapable: () => "当前 Core 版本不支持飞书通知目录",
      switched: "Core 已切换，忽略旧 Automation 维护响应",
    },
  },
  chat,
  /** An attachment that is needed here: a copy of it will do. */
  "copied-attachment": chat,
  /** A file for a draft: whoever looks elsewhere meanwhile still wants to know where it lies, and what is in it. */
  "chat-keeping": { ...chat, isHeardLate: true },
  "chat-submission": {
    ...chat,
    carried: { ...chat.carried, unsent: "未发送Chat请求：Core连接或目标已变化" },
    refusalPrefix: "CHAT_SUBMIT_REJECTED: ",
    isHeardLate: true,
  },
  "chat-tool": {
    malformed: "Core 已切换，请重试工具操作",
    stale: "Core 已切换，请重试工具操作",
    outOfReach: "当前 Core 未连接",
    capabilities: () => ["chat.tools.v1"],
    carried: {
      incapable: () => "当前 Core 版本不支持 Chat 工具",
      switched: "Core 已切换，请重试工具操作",
    },
  },
} satisfies Record<string, CoreFamily>;

export type CoreFamilyName = keyof typeof families;

export const coreFamilies: Readonly<Record<CoreFamilyName, CoreFamily>> = families;

/** Why whoever owns the data cannot be asked. */
export const whyOutOfReach = ({ outOfReach = "", notReadyHere = outOfReach }: CoreFamily, owner: string): string =>
  owner === "local-core" ? notReadyHere : outOfReach;

/** What a Core with these capabilities lacks to serve the request; pages offer their controls by the same rule. */
export function missingCapability(
  offered: readonly string[],
  { family, operation = "", needs }: CoreService,
  args: readonly unknown[] = [],
): string | undefined {
  const wanted = coreFamilies[family].capabilities?.(operation, offered, args) ?? [];
  return [...wanted, ...(needs ? [needs] : [])].find((capability) => !offered.includes(capability));
}
