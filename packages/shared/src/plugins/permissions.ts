/*
 * Gives each permission its label and answers two questions: whether a name is a permission, and
 * whether the granted ones cover a wanted one. The table of labels doubles as the list of valid
 * names, and its type demands an entry for every permission. A second table is keyed by the wanted
 * permission and names those that bring it along.
 */
import type { PluginPermission } from "@riziro/plugin-api";

/** What a plugin can ask for, as the person reads it. */
export const PLUGIN_PERMISSIONS: Readonly<Record<PluginPermission, string>> = {
  pluginStorage: "保存插件自己的数据",
  "agent.tools": "向 Agent 提供工具",
  "network.fetch": "访问声明的网络服务",
  "models.read": "查看可用的模型",
  "models.generate": "用你的模型生成内容（消耗额度）",
  "modelRouting.rules.write": "为对话选择模型",
  "context.read": "读取打开它的对话",
  "attachments.read": "读取你选择的文件",
  "workspaces.read": "查看工作区名称",
  "workspace.files.read": "读取工作区文件",
  "workspace.files.write": "修改工作区文件",
  "presets.read": "查看 Agent 预设",
  "presets.switch": "切换会话的预设",
  "sessions.read": "查看 Agent 会话",
  "sessions.create": "新建 Agent 会话",
  "sessions.configure": "更改会话设置",
  "sessions.control": "停止会话的运行",
  "runtime.capabilities.read": "查看 Agent 的能力",
  "runtime.capabilities.inject": "为 Agent 添加能力",
  "secrets.readMetadata": "查看哪些密钥已设置（看不到内容）",
  "secrets.configure": "请你填写密钥（看不到内容）",
  "window.floating": "显示悬浮窗口",
};

/**
 * `Object.hasOwn` keeps inherited names such as "toString" from counting as permissions.
 */
export const isPluginPermission = (name: unknown): name is PluginPermission =>
  typeof name === "string" && Object.hasOwn(PLUGIN_PERMISSIONS, name);

/** Whoever may do the one may also see what it takes. */
const including: Partial<Record<PluginPermission, readonly PluginPermission[]>> = {
  "models.read": ["models.generate", "modelRouting.rules.write"],
  "workspaces.read": [
    "workspace.files.read",
    "workspace.files.write",
    "presets.read",
    "sessions.read",
    "sessions.create",
    "runtime.capabilities.read",
  ],
};

/**
 * Goes one step and one way: "sessions.read" covers "workspaces.read", but not the reverse.
 */
export const includesPermission = (granted: readonly string[], wanted: PluginPermission): boolean =>
  [wanted, ...(including[wanted] ?? [])].some((each) => granted.includes(each));
