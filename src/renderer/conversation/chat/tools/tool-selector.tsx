/*
 * Shows a toolbar button whose popover lists the chat tools with a switch for each. The list, its
 * load failure and the enabled ids come from shared atoms, while the component itself holds just
 * whether it is open. Opening triggers a refresh, and the rows follow whatever the atoms then
 * contain. A failure and an earlier list can stand together, but the loading notice needs both to
 * be absent.
 */
import type { ChatToolInfo } from "@riziro/shared/messages";
import { useAtomValue, useStore } from "jotai";
import { Globe, ImagePlus, Sparkles, Wrench, type LucideIcon } from "lucide-react";
import { useState } from "react";
import {
  chatToolsAtom,
  chatToolsFailureAtom,
  enabledChatToolIdsAtom,
  refreshChatTools,
} from "../../../state/chat-tools";
import { ToolSwitch } from "../../../controls/tool-switch";
import { Badge } from "../../../ui/badge";
import { IconButton } from "../../../ui/icon-button";
import { Popover } from "../../../ui/popover";
import { StatusNotice } from "../../../ui/status-notice";
import { Tooltip } from "../../../ui/tooltip";
import { SettingsFooter } from "../../settings-footer";

/** Which tools the model is offered with the next question. */
export function ToolSelectorPopover() {
  const store = useStore();
  const tools = useAtomValue(chatToolsAtom);
  const failure = useAtomValue(chatToolsFailureAtom);
  const isAnyOn = useAtomValue(enabledChatToolIdsAtom).length > 0;
  // Held here and not in the popover, because the footer must also close it when the user leaves
  // for the settings.
  const [isOpen, setIsOpen] = useState(false);

  return (
    <Popover
      label="工具"
      side="top"
      align="center"
      isList
      isOpen={isOpen}
      onOpenChange={(isOpening) => {
        // Closing runs through here as well, and must not ask for the list again.
        if (isOpening) refreshChatTools(store);
        setIsOpen(isOpening);
      }}
      trigger={<IconButton label="工具" aria-pressed={isAnyOn} icon={<Wrench />} />}
    >
      <h2 className="px-3 pt-2.5 pb-1 font-medium">工具</h2>
      {failure !== null && <StatusNotice message={failure} onRetry={() => refreshChatTools(store)} />}
      {failure === null && !tools && <StatusNotice isLoading message="加载中..." />}
      <ul className="min-h-0 overflow-y-auto pb-1.5">
        {tools?.map((tool) => (
          <ToolRow key={tool.meta.id} {...tool} />
        ))}
      </ul>
      <SettingsFooter tab="tools" onLeave={() => setIsOpen(false)}>
        管理工具
      </SettingsFooter>
    </Popover>
  );
}

/**
 * The keys are the icon names that a tool's meta may carry. A name that is absent here, or no
 * name, ends at the wrench in ToolRow.
 */
const icons: Readonly<Record<string, LucideIcon>> = { Globe, ImagePlus, Sparkles };

/**
 * A tool can be enabled and yet unavailable. With enabled true and available false the switch
 * shows off, cannot be moved, and a badge says that setup is needed.
 */
function ToolRow({ meta, enabled, available }: ChatToolInfo) {
  const Icon = icons[meta.icon ?? ""] ?? Wrench;
  return (
    <li>
      <label className="flex h-9 items-center gap-2 px-3">
        <Icon aria-hidden className="size-4 shrink-0 text-muted-foreground" />
        <Tooltip>
          <span className={`min-w-0 flex-1 one-line ${available ? "" : "text-muted-foreground"}`}>{meta.name}</span>
        </Tooltip>
        {!available && <Badge>{meta.id === "gpt-image" ? "需登录/配置" : "需配置"}</Badge>}
        <ToolSwitch
          toolId={meta.id}
          label={meta.name}
          checked={enabled && available}
          disabled={!available}
          failure="工具开关保存失败，请重试"
        />
      </label>
    </li>
  );
}
