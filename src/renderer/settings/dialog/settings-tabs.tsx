import { Boxes, Globe, Palette, Wrench } from "lucide-react";
import type { ComponentType } from "react";
import type { Option } from "../../ui/option";
import { AppearanceTab } from "../appearance/appearance-tab";
import { ChannelsTab } from "../channels";
import { ProxyTab } from "../proxy/proxy-tab";
import { ToolsTab } from "../tools/tools-tab";
import type { SettingsTabId } from "../../state/settings/settings-dialog";

export interface SettingsTab extends Option<SettingsTabId> {
  group: "工作偏好" | "模型与能力" | "连接" | "账户" | "应用";
  Panel: ComponentType;
}

/** Everything that can be set, in the order in which it is shown: group after group, as they stand above. */
export const settingsTabs: readonly SettingsTab[] = [
  {
    value: "appearance",
    label: "外观",
    group: "工作偏好",
    icon: <Palette />,
    keywords: [
      "主题",
      "浅色",
      "深色",
      "夜间",
      "暗色",
      "跟随系统",
      "颜色",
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
];
