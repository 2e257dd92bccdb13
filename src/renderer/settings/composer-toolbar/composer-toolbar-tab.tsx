/*
 * Lets a person order the tools of the composer and switch them on or off, separately for Chat and
 * Agent. The rows keep no order of their own: they are derived from the saved preferences at each
 * render. Dragging and the two arrow buttons end in move, and move, the switches and the reset
 * button all hand a complete new list to arrange, which saves it. A change therefore shows once
 * the settings atom has it.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { ArrowDown, ArrowUp, GripVertical } from "lucide-react";
import { useState } from "react";
import { toast } from "../../lib/toast";
import { appSettingsAtom, updateAppSettingsAtom } from "../../state/settings/app-settings";
import {
  orderComposerTools,
  withComposerTools,
  type ComposerKind,
  type OrderedComposerTool,
} from "../../state/settings/composer-tools";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { useRowDrag } from "../../ui/row-drag";
import { SettingGroup } from "../../ui/setting-group";
import { Switch } from "../../ui/switch";
import { Tabs } from "../../ui/tabs";

const kinds = [
  { value: "chat", label: "Chat" },
  { value: "agent", label: "Agent" },
] as const;

export function ComposerToolbarTab() {
  // Which of the two toolbars is shown and changed; it is not saved and begins with Chat.
  const [kind, setKind] = useState<ComposerKind>("chat");
  const [isSaving, setIsSaving] = useState(false);
  const preferences = useAtomValue(appSettingsAtom).composerToolbarPreferences;
  const save = useSetAtom(updateAppSettingsAtom);
  const tools = orderComposerTools(kind, preferences);

  // Takes the full list for the current kind, not a difference. The reset button passes the order
  // that results without any preferences.
  async function arrange(next: readonly OrderedComposerTool[]): Promise<void> {
    setIsSaving(true);
    // The present preferences go in as well, so that the list for this kind is merged into them.
    const composerToolbarPreferences = withComposerTools(preferences, kind, next);
    // The message for a failure goes along with the save; success is announced only when save
    // resolves to a truthy value.
    if (await save({ composerToolbarPreferences }, "工具栏设置保存失败，请重试")) toast.success("工具栏设置已保存");
    setIsSaving(false);
  }
  // `place` is the index that the tool has in the finished list, from 0 to tools.length - 1.
  // Anything outside, or the place it already has, saves nothing.
  function move(key: string, place: number): void {
    const from = tools.findIndex((tool) => tool.key === key);
    if (place < 0 || place >= tools.length || from === place) return;
    // Taken out before it is put back, so `place` counts without the moved tool. With a, b, c, d,
    // moving a to 2 gives b, c, d and then b, c, a, d.
    const others = tools.toSpliced(from, 1);
    void arrange(others.toSpliced(place, 0, tools[from]!));
  }
  const drag = useRowDrag("application/x-riziro-composer-tool", (key, { id, position }) => {
    // The target's index must be counted without the dragged tool, as move inserts into such a
    // list. Dropping a after c in a, b, c, d finds c at 1 in b, c, d, and "after" makes it 2; the
    // index in the full list would be one too far.
    const others = tools.filter((tool) => tool.key !== key).map((tool) => tool.key);
    move(key, others.indexOf(id) + (position === "after" ? 1 : 0));
  });

  return (
    <SettingGroup
      title="输入工具栏"
      description="只影响桌面 Chat 和 Agent 输入区；移动端工具栏保持独立布局。模型和附件始终显示，位置可以调整。"
      actions={
        <Button size="small" disabled={isSaving} onClick={() => void arrange(orderComposerTools(kind, undefined))}>
          恢复默认
        </Button>
      }
    >
      <div className="flex flex-col gap-3 p-4">
        <Tabs<ComposerKind> label="工具栏模式" tabs={kinds} value={kind} onChange={setKind}>
          <p className="text-caption text-muted-foreground">
            拖动左侧手柄调整所有工具的顺序，也可以使用上移和下移按钮。模型和附件不可关闭；关闭其他工具后，它会从桌面输入工具栏移除。
          </p>
          <ul aria-label={`${kind === "chat" ? "Chat" : "Agent"} 工具栏工具`} className="mt-3 flex flex-col">
            {tools.map((tool, place) => (
              <li
                key={tool.key}
                {...drag.targetOf(tool.key)}
                className={`relative flex min-h-12 items-center gap-1 rounded-md px-1 hover:bg-hover ${drag.draggedId === tool.key ? "opacity-40" : ""}`}
              >
                <span
                  {...drag.handleOf(tool.key)}
                  aria-hidden
                  title="拖动调整顺序"
                  className="flex size-8 shrink-0 cursor-grab items-center justify-center text-muted-foreground *:size-4"
                >
                  <GripVertical aria-hidden />
                </span>
                <div className="flex min-w-0 flex-1 flex-col gap-2">
                  <span className="text-control one-line">{tool.label}</span>
                  <span className="text-caption text-muted-foreground one-line">{tool.description}</span>
                </div>
                <IconButton
                  size="small"
                  label={`上移${tool.label}`}
                  icon={<ArrowUp />}
                  disabled={place === 0}
                  onClick={() => move(tool.key, place - 1)}
                />
                <IconButton
                  size="small"
                  label={`下移${tool.label}`}
                  icon={<ArrowDown />}
                  disabled={place === tools.length - 1}
                  onClick={() => move(tool.key, place + 1)}
                />
                <span className="ml-2 flex">
                  <Switch
                    aria-label={`${tool.label}显示`}
                    checked={tool.isVisible}
                    disabled={tool.isCore || isSaving}
                    onChange={(isVisible) =>
                      void arrange(tools.map((each) => (each.key === tool.key ? { ...each, isVisible } : each)))
                    }
                  />
                </span>
                {drag.lineAt(tool.key)}
              </li>
            ))}
          </ul>
        </Tabs>
        <p role="status" className="text-caption text-muted-foreground">
          {isSaving ? "正在保存..." : "修改会立即保存"}
        </p>
      </div>
    </SettingGroup>
  );
}
