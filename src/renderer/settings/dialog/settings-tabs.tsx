import { useAtomValue } from "jotai";
import { BookOpen, Bot, Boxes, Globe, Info, Palette, Wrench } from "lucide-react";
import type { ComponentType } from "react";
import { appModeAtom } from "../../state";
import type { Option } from "../../ui/option";
import { AboutTab } from "../about/about-tab";
import { AgentTab } from "../agent/agent-tab";
import { AppearanceTab } from "../appearance/appearance-tab";
import { ChannelsTab } from "../channels";
import { PromptsTab } from "../prompts/prompts-tab";
import { ProxyTab } from "../proxy/proxy-tab";
import { ToolsTab } from "../tools/tools-tab";
import type { SettingsTabId } from "../../state/settings/settings-dialog";

export interface SettingsTab extends Option<SettingsTabId> {
  group: "工作偏好" | "模型与能力" | "连接" | "账户" | "应用";
  Panel: ComponentType;
}

/** Everything that can be set, in the order in which it is shown: group after group, as they stand above. */
const settingsTabs: readonly SettingsTab[] = [
  {
    value: "appearance",
    label: "外观",
    group: "工作偏好",
    icon: <Palette />,
    keywords: [
      "主题",
      "通知",
      "提示音",
      "已读",
      "浅色",
      "深色",
      "夜间",
      "暗色",
      "跟随系统",
      "颜色",
      "置顶当前提问",
      "展开思考",
      "悬停预览",
      "输入框",
      "富文本",
      "发送",
      "theme",
      "dark",
    ],
    Panel: AppearanceTab,
  },
  {
    value: "channels",
    label: "模型渠道",
    group: "模型与能力",
    icon: <Boxes />,
    keywords: ["供应商", "服务端点", "API Key", "密钥", "模型", "测试连接", "channel", "provider"],
    Panel: ChannelsTab,
  },
  {
    value: "agent",
    label: "Agent",
    group: "模型与能力",
    icon: <Bot />,
    keywords: ["思考强度", "推理", "内置工具", "effort"],
    Panel: AgentTab,
  },
  {
    value: "prompts",
    label: "提示词",
    group: "模型与能力",
    icon: <BookOpen />,
    keywords: ["系统提示词", "角色", "prompt"],
    Panel: PromptsTab,
  },
  {
    value: "tools",
    label: "Chat 工具",
    group: "模型与能力",
    icon: <Wrench />,
    keywords: ["联网搜索", "网页", "Tavily", "自定义工具", "search", "tools"],
    Panel: ToolsTab,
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
    value: "about",
    label: "关于",
    group: "应用",
    icon: <Info />,
    keywords: ["版本", "运行环境", "环境检测", "Node.js", "Git", "Shell", "about"],
    Panel: AboutTab,
  },
];

const tabsForChat = settingsTabs.filter(({ value }) => value !== "agent");

export const useSettingsTabs = () => (useAtomValue(appModeAtom) === "agent" ? settingsTabs : tabsForChat);
