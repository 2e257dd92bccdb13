/*
 * Shows for two built-in tools whether they are ready for use, with a button that opens the
 * "tools" settings, where they are configured. Nothing is changed here: each row looks up its tool
 * in chatToolsAtom and derives its badge from that.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { Globe, ImagePlus, Settings2, type LucideIcon } from "lucide-react";
import { chatToolsAtom } from "../../state/chat-tools";
import { openSettingsAtom } from "../../state/settings/settings-dialog";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";

/** How the tools that come with Riziro stand, and the way to where they are set up. */
export function BuiltInTools() {
  const openSettings = useSetAtom(openSettingsAtom);
  return (
    <SettingGroup
      title="内置工具"
      description="在 Chat 工具中配置；Agent 是否可用还受当前预设能力范围限制。Skills、MCP 与预设在侧边栏的「Agent 技能」管理。"
      actions={
        <Button icon={<Settings2 />} onClick={() => openSettings("tools")}>
          配置
        </Button>
      }
    >
      <BuiltInTool
        id="gpt-image"
        Icon={ImagePlus}
        name="AI 图片生成"
        description="启用并配置后，自动提供给 Chat 与 Agent 的图片生成和编辑能力"
      />
      <BuiltInTool id="web-search" Icon={Globe} name="联网搜索" description="实时搜索互联网获取最新信息" />
    </SettingGroup>
  );
}

interface BuiltInToolProps {
  /**
   * Has to equal the tool's meta.id in chatToolsAtom; with an id that isn't found, the row says
   * that the tool needs configuring.
   */
  id: string;
  Icon: LucideIcon;
  name: string;
  description: string;
}

function BuiltInTool({ id, Icon, name, description }: BuiltInToolProps) {
  // With no list or no match both values are undefined, which leads to the same badge as an
  // unavailable tool.
  const { enabled, available } = useAtomValue(chatToolsAtom)?.find(({ meta }) => meta.id === id) ?? {};
  // Enabled alone is not enough: enabled but unavailable reads 需配置, available but not enabled
  // reads 未启用.
  const isOn = enabled && available;
  return (
    <SettingRow
      icon={<Icon aria-hidden className={`size-4 ${isOn ? "" : "opacity-50"}`} />}
      label={<span className={isOn ? undefined : "text-muted-foreground"}>{name}</span>}
      description={description}
    >
      <Badge tone={isOn ? "success" : "neutral"}>{isOn ? "已启用" : available ? "未启用" : "需配置"}</Badge>
    </SettingRow>
  );
}
