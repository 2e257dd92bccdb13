/*
 * Holds the settings' tabs as one fixed table and works out which of them a window shows at the
 * moment. Each entry joins the option that is listed and searched for with the component that
 * fills the panel. useSettingsTabs filters the table by account, app mode and developer mode, and
 * puts a note on the "about" tab if there is one. nearestTab then takes such a filtered list and
 * turns a wanted id into a tab that is in it. The keywords of "bots" take in both the keys and the
 * values of messagingPlatforms, so a platform added there becomes a keyword without a change here.
 */
import { messagingPlatforms } from "@riziro/shared/bots";
import { useAtomValue } from "jotai";
import {
  Bot,
  Boxes,
  CircleUser,
  CodeXml,
  Coins,
  Gem,
  Globe,
  HardDrive,
  Info,
  Keyboard,
  KeyRound,
  MessageSquareQuote,
  MonitorSmartphone,
  Palette,
  PanelBottom,
  Puzzle,
  RadioTower,
  Server,
  Settings2,
  SlidersHorizontal,
  Wrench,
} from "lucide-react";
import { useMemo, type ComponentType } from "react";
import { appModeAtom } from "../../state";
import { accountAtom } from "../../state/account/account";
import { environmentNeedsAttentionAtom } from "../../state/environment";
import { useAppSetting } from "../../state/settings/app-settings";
import type { Option } from "../../ui/option";
import { AccountTab } from "../account/account-tab";
import { ApiKeysTab } from "../account/api-keys-tab";
import { CreditsTab } from "../account/credits-tab";
import { DevicesTab } from "../account/devices-tab";
import { SubscriptionTab } from "../account/subscription-tab";
import { AboutTab } from "../about/about-tab";
import { AgentTab } from "../agent/agent-tab";
import { AppearanceTab } from "../appearance/appearance-tab";
import { ConnectionsTab } from "../connections/connections-tab";
import { ChannelsTab } from "../channels";
import { ComposerToolbarTab } from "../composer-toolbar/composer-toolbar-tab";
import { DataTab } from "../data/data-tab";
import { DeveloperTab } from "../developer/developer-tab";
import { EnvironmentsTab } from "../environments/environments-tab";
import { GeneralTab } from "../general/general-tab";
import { PluginsTab } from "../plugins/plugins-tab";
import { PromptsTab } from "../prompts/prompts-tab";
import { ProxyTab } from "../proxy/proxy-tab";
import { ShortcutsTab } from "../shortcuts/shortcuts-tab";
import { ToolsTab } from "../tools/tools-tab";
import { UsageTab } from "../usage/usage-tab";
import { updateAvailableAtom } from "../../state/updates";
import type { SettingsTabId } from "../../state/settings/settings-dialog";

/**
 * An entry is an option whose value is a SettingsTabId, so an id that this type lacks does not
 * compile. Nothing makes the compiler ask for an entry per id, though: an id without one has no
 * group, and nearestTab answers it with the first shown tab.
 */
export interface SettingsTab extends Option<SettingsTabId> {
  /** What of the team account must be there for it to be of use. */
  needs?: "isAvailable" | "isLoggedIn" | "hasCredits";
  /**
   * Besides sorting the tabs, the group decides where nearestTab looks for a substitute, so moving
   * a tab to another group also changes where people land when it is hidden.
   */
  group: "工作偏好" | "模型与能力" | "连接" | "账户" | "应用";
  /**
   * The component itself and not an element, so that building the table renders no panel. It is
   * given no props and has to fetch what it shows by itself.
   */
  Panel: ComponentType;
}

/** Everything that can be set, in the order in which it is shown: group after group, as they stand above. */
const settingsTabs: readonly SettingsTab[] = [
  {
    value: "general",
    label: "通用",
    group: "工作偏好",
    icon: <Settings2 />,
    keywords: [
      "启动",
      "开机",
      "登录",
      "浏览器",
      "首页",
      "搜索引擎",
      "翻译",
      "语音",
      "听写",
      "豆包",
      "APP ID",
      "Access Token",
      "Resource ID",
      "文字写到哪里",
      "语言代码",
      "常用词",
      "帮助",
      "教程",
      "引导",
      "general",
    ],
    Panel: GeneralTab,
  },
  {
    value: "usage",
    label: "使用偏好",
    group: "工作偏好",
    icon: <SlidersHorizontal />,
    keywords: [
      "通知",
      "提示音",
      "声音",
      "音效",
      "已读",
      "置顶当前提问",
      "展开思考",
      "悬停预览",
      "输入框",
      "高度",
      "富文本",
      "长文本",
      "归档",
      "Goal",
      "目标",
      "usage",
    ],
    Panel: UsageTab,
  },
  {
    value: "appearance",
    label: "外观",
    group: "工作偏好",
    icon: <Palette />,
    keywords: [
      "主题",
      "皮肤",
      "壁纸",
      "浅色",
      "深色",
      "夜间",
      "暗色",
      "暗黑",
      "黑色",
      "跟随系统",
      "颜色",
      "界面风格",
      "图标",
      "经典",
      "现代",
      "theme",
      "skin",
      "dark",
    ],
    Panel: AppearanceTab,
  },
  {
    value: "shortcuts",
    label: "快捷键",
    group: "工作偏好",
    icon: <Keyboard />,
    keywords: ["按键", "组合键", "发送", "Enter", "shortcut", "keyboard"],
    Panel: ShortcutsTab,
  },
  {
    value: "composer-toolbar",
    label: "输入工具栏",
    group: "工作偏好",
    icon: <PanelBottom />,
    keywords: ["按钮", "顺序", "排序", "隐藏", "toolbar"],
    Panel: ComposerToolbarTab,
  },
  {
    value: "channels",
    label: "模型渠道",
    group: "模型与能力",
    icon: <Boxes />,
    keywords: ["供应商", "服务端点", "API Key", "密钥", "秘钥", "模型", "测试连接", "channel", "provider"],
    Panel: ChannelsTab,
  },
  {
    value: "agent",
    label: "Agent",
    group: "模型与能力",
    icon: <Bot />,
    keywords: ["推理", "费用", "接收其他程序的任务", "任务服务", "令牌", "effort", "token"],
    Panel: AgentTab,
  },
  {
    value: "prompts",
    label: "提示词",
    group: "模型与能力",
    icon: <MessageSquareQuote />,
    keywords: ["系统提示词", "角色", "prompt"],
    Panel: PromptsTab,
  },
  {
    value: "tools",
    label: "Chat 工具",
    group: "模型与能力",
    icon: <Wrench />,
    keywords: [
      "联网搜索",
      "网页",
      "Tavily",
      "OpenAI API Key",
      "服务地址",
      "生成图片",
      "图片模型",
      "接口地址",
      "自定义工具",
      "search",
      "tools",
    ],
    Panel: ToolsTab,
  },
  {
    value: "bots",
    label: "远程连接",
    group: "连接",
    icon: <RadioTower />,
    keywords: [
      "手机",
      "Kelvo",
      "配对",
      "扫码",
      "公网",
      "端口",
      "隧道",
      "填写服务器",
      "部署指令",
      "phone",
      "机器人",
      ...Object.entries(messagingPlatforms).flat(),
      "消息平台",
      "聊天命令",
      "默认工作区",
      "bot",
    ],
    Panel: ConnectionsTab,
  },
  {
    value: "environments",
    label: "环境",
    group: "连接",
    icon: <Server />,
    keywords: ["这台电脑", "执行环境", "SSH", "主机", "内核", "远程", "Core", "environment"],
    Panel: EnvironmentsTab,
  },
  {
    value: "proxy",
    label: "网络代理",
    group: "连接",
    icon: <Globe />,
    keywords: ["系统代理", "手动", "HTTP", "VPN", "联网", "proxy"],
    Panel: ProxyTab,
  },
  {
    value: "account",
    label: "账号",
    group: "账户",
    icon: <CircleUser />,
    keywords: ["登录", "注册", "退出", "团队", "邀请码", "头像", "用户名", "account"],
    needs: "isAvailable",
    Panel: AccountTab,
  },
  {
    value: "devices",
    label: "登录设备",
    group: "账户",
    icon: <MonitorSmartphone />,
    keywords: ["名额", "登出", "设备上限", "devices"],
    needs: "isLoggedIn",
    Panel: DevicesTab,
  },
  {
    value: "credits",
    label: "我的积分",
    group: "账户",
    icon: <Coins />,
    keywords: ["额度", "充值", "用量", "余额", "credits"],
    needs: "hasCredits",
    Panel: CreditsTab,
  },
  {
    value: "subscription",
    label: "立即订阅",
    group: "账户",
    icon: <Gem />,
    keywords: ["套餐", "兑换码", "购买", "会员", "subscription"],
    needs: "isLoggedIn",
    Panel: SubscriptionTab,
  },
  {
    value: "openapi",
    label: "API 密钥",
    group: "账户",
    icon: <KeyRound />,
    keywords: ["API Key", "配额", "openapi"],
    needs: "hasCredits",
    Panel: ApiKeysTab,
  },
  {
    value: "about",
    label: "关于",
    group: "应用",
    icon: <Info />,
    keywords: [
      "版本",
      "更新",
      "升级",
      "更新日志",
      "历史",
      "意见",
      "反馈",
      "运行环境",
      "环境检测",
      "Node.js",
      "Git",
      "Shell",
      "about",
    ],
    Panel: AboutTab,
  },
  {
    value: "developer",
    label: "开发者",
    group: "应用",
    icon: <CodeXml />,
    keywords: ["开发者模式", "developer"],
    Panel: DeveloperTab,
  },
  {
    value: "plugins",
    label: "插件",
    group: "应用",
    icon: <Puzzle />,
    keywords: ["扩展", "安装", "授权", "权限", "plugin", "extension"],
    Panel: PluginsTab,
  },
  {
    value: "data-management",
    label: "数据管理",
    group: "应用",
    icon: <HardDrive />,
    keywords: [
      "备份",
      "迁移",
      "导出",
      "磁盘",
      "空间",
      "存储",
      "清理",
      "残留数据",
      "临时文件",
      "整理会话记录",
      "自动删除归档会话",
      "缓存",
      "backup",
      "storage",
      "disk",
    ],
    Panel: DataTab,
  },
];

/**
 * These two are hidden unless developer mode is on. They are listed by id because the condition is
 * an app setting, whereas `needs` can only name a field of the account.
 */
const forDevelopers: readonly SettingsTabId[] = ["developer", "plugins"];

/** Where somebody finds out why the tab they want is of no use now: the first one of its group. */
export function nearestTab(shown: readonly SettingsTab[], wanted: SettingsTabId | null): SettingsTab {
  // The group is looked up in the full table, since a hidden tab is missing from `shown` and its
  // group could not be found there. For null no entry matches and the group stays undefined.
  const group = settingsTabs.find(({ value }) => value === wanted)?.group;
  // Three steps: the wanted tab itself, else the first shown one of its group, else the first of
  // all. With developer mode off, "developer" leads to "about"; outside agent mode, "agent" leads
  // to "channels". If no tab of the account group is shown, "credits" ends at the first tab of the
  // list. The list must not be empty, which holds for the one from useSettingsTabs, as "general"
  // has no condition.
  return shown.find(({ value }) => value === wanted) ?? shown.find((tab) => tab.group === group) ?? shown[0]!;
}

/** The tabs that are of use now, and where the mark on the settings' button leads. */
export function useSettingsTabs(): readonly SettingsTab[] {
  // This and the next value serve only the note; they neither show nor hide a tab.
  const needsAttention = useAtomValue(environmentNeedsAttentionAtom);
  const hasUpdate = useAtomValue(updateAvailableAtom);
  // There is room for one note, and an environment that needs attention goes before an update: if
  // both hold, the update is not mentioned until the environment is in order.
  const note = needsAttention ? "需处理" : hasUpdate ? "有更新" : undefined;
  // Reduced to a boolean here, so that the list below depends on whether the mode is "agent" and
  // not on which other mode it is.
  const isAgent = useAtomValue(appModeAtom) === "agent";
  const isDeveloper = useAppSetting("developerModeEnabled");
  // The whole object is kept because each tab's `needs` is used as a key into it.
  const account = useAtomValue(accountAtom);
  // The list keeps its identity until one of the four inputs changes. Both filters preserve the
  // table's order, on which the grouping and the choice in nearestTab rely. The tab with the note
  // is a copy, because the table is shared by the whole module and a note written into it would
  // outlast its reason.
  return useMemo(
    () =>
      settingsTabs
        .filter(({ needs }) => !needs || account[needs])
        .filter(({ value }) => (value !== "agent" || isAgent) && (!forDevelopers.includes(value) || isDeveloper))
        .map((tab) => (tab.value === "about" && note ? { ...tab, note } : tab)),
    [account, isAgent, isDeveloper, note],
  );
}
