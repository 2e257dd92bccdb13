import { globalShortcutKeys, terminalKeys } from "@riziro/shared/global-shortcuts";

/** One thing that a key does. Menus, tooltips, keys and the settings read this table; views say what happens. */
export interface Shortcut {
  readonly name: string;
  readonly description: string;
  /** Accelerators such as "Cmd+Shift+F". An empty one is no key. */
  readonly mac: string;
  readonly other: string;
  readonly category: ShortcutCategory;
  /** Shown to people, and never changed by them. */
  readonly readonly?: true;
  /** Belongs to the text while the user writes. */
  readonly skipInEditable?: true;
  /** The shortcut to which the usual keys of this one go as soon as somebody uses it. */
  readonly yieldsTo?: string;
  /** Leads to a part of the open tab. Whoever presses it before that is drawn gets there all the same. */
  readonly waitsForTab?: true;
  /** Works in the whole system: the host registers it, not the page. */
  readonly global?: true;
}

type ShortcutCategory = keyof typeof categoryNames;
export const categoryNames = { app: "应用", edit: "编辑", navigation: "导航", global: "全局" };

/** In the order in which people see them, and in which a key press looks for its meaning. */
export const shortcuts = {
  "open-settings": {
    name: "打开设置",
    description: "打开应用设置面板",
    mac: "Cmd+,",
    other: "Ctrl+,",
    category: "app",
  },
  "new-session": {
    name: "新建对话",
    description: "根据当前模式创建 Chat 对话或 Agent 会话",
    mac: "Cmd+N",
    other: "Ctrl+N",
    category: "app",
  },
  "toggle-sidebar": {
    name: "切换侧边栏",
    description: "显示或隐藏左侧边栏",
    mac: "Cmd+B",
    other: "Ctrl+B",
    category: "app",
  },
  "toggle-mode": {
    name: "切换模式",
    description: "在 Chat 和 Agent 模式之间切换",
    mac: "Cmd+Shift+M",
    other: "Ctrl+Shift+M",
    category: "app",
  },
  "global-search": {
    name: "全局搜索",
    description: "搜索对话和会话",
    mac: "Cmd+Shift+F",
    other: "Ctrl+Shift+F",
    category: "navigation",
  },
  "file-find": {
    name: "查找",
    description: "在对话中搜索消息，或在文件预览/Diff 面板中查找文件内容",
    mac: "Cmd+F",
    other: "Ctrl+F",
    category: "navigation",
    waitsForTab: true,
  },
  "focus-input": {
    name: "聚焦输入框",
    description: "快速跳转到输入框",
    mac: "Cmd+L",
    other: "Ctrl+L",
    category: "navigation",
  },
  "toggle-terminal": {
    name: "终端",
    description: "打开当前会话的终端，再按一次回到对话",
    mac: terminalKeys,
    other: terminalKeys,
    category: "navigation",
    yieldsTo: "voice-dictation",
  },
  "browser-reload": {
    name: "刷新网页",
    description: "刷新当前浏览器页面",
    mac: "Cmd+R",
    other: "Ctrl+R",
    category: "navigation",
  },
  "browser-new-page": {
    name: "新建浏览器页面",
    description: "在当前浏览器会话新建页面",
    mac: "Cmd+T",
    other: "Ctrl+T",
    category: "navigation",
  },
  "browser-zoom-in": {
    name: "放大网页",
    description: "仅放大当前网页，不改变应用界面",
    mac: "Cmd+=",
    other: "Ctrl+=",
    category: "navigation",
  },
  "browser-zoom-out": {
    name: "缩小网页",
    description: "仅缩小当前网页，不改变应用界面",
    mac: "Cmd+-",
    other: "Ctrl+-",
    category: "navigation",
  },
  "browser-zoom-reset": {
    name: "重置网页缩放",
    description: "将当前网页恢复为100%",
    mac: "Cmd+0",
    other: "Ctrl+0",
    category: "navigation",
  },
  "browser-stop": {
    name: "停止网页加载",
    description: "关闭网页查找或停止当前网页加载，不停止 Agent",
    mac: "Esc",
    other: "Esc",
    category: "navigation",
    skipInEditable: true,
  },
  "editor-bold": {
    name: "加粗 / 取消加粗",
    description: "输入框中切换文字加粗（因 Cmd+B 已用于切换侧边栏）",
    mac: "Ctrl+B",
    other: "",
    category: "edit",
    readonly: true,
  },
  "editor-strikethrough": {
    name: "删除线 / 取消删除线",
    description: "输入框中切换文字删除线",
    mac: "Ctrl+S",
    other: "",
    category: "edit",
    readonly: true,
  },
  "rename-item": {
    name: "重命名会话",
    description: "重命名左侧边栏当前活跃的会话 / 对话标题",
    mac: "F2",
    other: "F2",
    category: "edit",
  },
  "delete-item": {
    name: "删除当前会话",
    description: "删除左侧边栏当前活跃的会话 / 对话，弹出确认框后再按一次取消",
    mac: "Cmd+Backspace",
    other: "Ctrl+Delete",
    category: "edit",
    skipInEditable: true,
  },
  "clear-context": {
    name: "清除上下文",
    description: "清除当前对话的上下文",
    mac: "Cmd+K",
    other: "Ctrl+K",
    category: "edit",
  },
  "stop-generation": {
    name: "停止 Agent",
    description: "中断当前 AI 响应",
    mac: "Cmd+Shift+Backspace",
    other: "Ctrl+Shift+Backspace",
    category: "edit",
  },
  "close-tab": {
    name: "关闭当前标签",
    description: "关闭当前活跃的 Chat 或 Agent 标签页",
    mac: "Cmd+W",
    other: "Ctrl+W",
    category: "app",
  },
  "toggle-preview-panel": {
    name: "切换预览面板",
    description: "显示或隐藏内联 Diff/文件预览面板",
    mac: "Cmd+\\",
    other: "Ctrl+\\",
    category: "navigation",
  },
  "toggle-right-panel": {
    name: "切换文件面板",
    description: "显示或隐藏右侧文件面板",
    mac: "Cmd+Shift+B",
    other: "Ctrl+Shift+B",
    category: "app",
    waitsForTab: true,
  },
  "quick-task": {
    name: "快速任务",
    description: "唤起浮动快速任务输入窗口",
    ...globalShortcutKeys["quick-task"],
    category: "global",
    global: true,
  },
  "show-main-window": {
    name: "显示主窗口",
    description: "显示并聚焦 Riziro 主窗口",
    ...globalShortcutKeys["show-main-window"],
    category: "global",
    global: true,
  },
  "voice-dictation": {
    name: "语音输入",
    description: "唤起豆包流式语音输入浮窗",
    ...globalShortcutKeys["voice-dictation"],
    category: "global",
    global: true,
  },
} as const satisfies Record<string, Shortcut>;

export type ShortcutId = keyof typeof shortcuts;
