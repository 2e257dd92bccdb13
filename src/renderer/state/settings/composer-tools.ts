import type { AppSettings, ComposerToolPreference } from "@riziro/shared/settings";

export type ComposerKind = "chat" | "agent";

/** A control in the row below the text. */
interface ComposerToolInfo {
  /** The user's preferences know it by this name. */
  key: string;
  label: string;
  description: string;
  /** It cannot be hidden. */
  isCore?: true;
  /** It keeps its place in the row however narrow that is. */
  staysInRow?: true;
}

/** In the order that holds until somebody chooses another. */
const composerTools: Readonly<Record<ComposerKind, readonly ComposerToolInfo[]>> = {
  chat: [
    { key: "model", label: "模型", description: "选择回复用的模型", isCore: true, staysInRow: true },
    { key: "attach", label: "附件", description: "添加图片和文件", isCore: true, staysInRow: true },
    { key: "thinking", label: "思考模式", description: "让模型先思考再回答" },
    { key: "speech", label: "语音输入", description: "说话代替打字，在设置中启用后出现" },
    { key: "tools", label: "工具", description: "联网搜索和自定义工具" },
    { key: "context", label: "上下文", description: "带上多少轮之前的对话" },
    { key: "clear", label: "清除上下文", description: "从这里开始，不再带上之前的对话" },
  ],
  agent: [
    { key: "model", label: "模型", description: "选择模型和思考强度", isCore: true, staysInRow: true },
    { key: "runtime", label: "内核", description: "选择会话的 Agent 内核，首次发送后固定" },
    { key: "permission-mode", label: "权限模式", description: "Agent 哪些操作要先问你", staysInRow: true },
    { key: "preset", label: "预设", description: "选择能力范围和工作方式" },
    { key: "speech", label: "语音输入", description: "说话代替打字，在设置中启用后出现" },
    { key: "attach", label: "附件", description: "添加图片、文件和文件夹", isCore: true, staysInRow: true },
    { key: "context-usage", label: "上下文用量", description: "上下文窗口用了多少，并可压缩" },
    { key: "graph", label: "任务图", description: "Agent 的计划进行到哪里，谁在做什么" },
  ],
};

export interface OrderedComposerTool extends ComposerToolInfo {
  isVisible: boolean;
}

type Preferences = AppSettings["composerToolbarPreferences"];

/** All tools of a composer, as the user has arranged them. */
export function orderComposerTools(kind: ComposerKind, preferences: Preferences): OrderedComposerTool[] {
  return composerTools[kind]
    .map((tool, place) => {
      const { visible, order } = preferences?.[kind]?.[tool.key] ?? {};
      return {
        tool: { ...tool, isVisible: tool.isCore || visible !== false },
        order: Number.isFinite(order) ? order! : place,
      };
    })
    .sort((a, b) => a.order - b.order)
    .map(({ tool }) => tool);
}

/** The preferences with a new arrangement of one composer. Those of tools that are not listed stay. */
export function withComposerTools(
  preferences: Preferences,
  kind: ComposerKind,
  tools: readonly Pick<OrderedComposerTool, "key" | "isVisible">[],
): NonNullable<Preferences> {
  const arranged = tools.map(({ key, isVisible }, order): [string, ComposerToolPreference] => [
    key,
    { visible: isVisible, order },
  ]);
  return { ...preferences, [kind]: { ...preferences?.[kind], ...Object.fromEntries(arranged) } };
}
