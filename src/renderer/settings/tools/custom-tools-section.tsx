/*
 * Lists the user's own chat tools, each with a switch and a button to delete it. Deleting first
 * asks: the button puts the tool into `question`, the confirmation reads its name from there, and
 * only confirming calls the host. The section shows nothing while there are no custom tools, apart
 * from a question that was already asked.
 */
import type { ChatToolMeta } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { Trash2 } from "lucide-react";
import { useState } from "react";
import { toast } from "../../lib/toast";
import { chatToolsAtom } from "../../state/chat-tools";
import { ToolSwitch } from "../../controls/tool-switch";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { Confirmation } from "../../ui/confirmation";
import { IconButton } from "../../ui/icon-button";
import { SettingGroup } from "../../ui/setting-group";
import { Tooltip } from "../../ui/tooltip";

export function CustomToolsSection() {
  // A list that is not there yet is treated like an empty one, so the group does not appear before
  // its tools.
  const tools = useAtomValue(chatToolsAtom)?.filter(({ meta }) => meta.category === "custom") ?? [];
  // The tool stays while its question fades, so that the words do not change.
  const [question, setQuestion] = useState<{ tool: ChatToolMeta; isOpen: boolean } | null>(null);
  // Changes only `isOpen` and keeps the tool for the fading dialog. Where nothing was asked, null
  // stays null.
  const close = () => setQuestion((asked) => asked && { ...asked, isOpen: false });
  // `close` comes last: if the deletion fails, it is not reached and the question stays open for
  // another try. While the dialog fades, `isOpen` is already false, and a late click on confirm
  // deletes nothing.
  const remove = useAction("删除工具失败", async ({ id, name }: ChatToolMeta) => {
    await desktopAPI.deleteCustomChatTool(id);
    toast.success(`已删除工具: ${name}`);
    close();
  });

  return (
    <>
      {tools.length > 0 && (
        <SettingGroup title="自定义工具" description="通过 Agent 模式创建的 HTTP API 工具">
          {tools.map(({ meta, enabled }) => (
            <div key={meta.id} className="flex items-center gap-3 py-3 pr-2 pl-4">
              <ToolDescription {...meta} />
              <ToolSwitch
                toolId={meta.id}
                label={`启用${meta.name}`}
                checked={enabled}
                failure="自定义工具开关保存失败，请重试"
              />
              <IconButton
                label={`删除工具${meta.name}`}
                tooltip="删除工具"
                tone="danger"
                icon={<Trash2 />}
                onClick={() => setQuestion({ tool: meta, isOpen: true })}
              />
            </div>
          ))}
        </SettingGroup>
      )}
      {question && (
        <Confirmation
          isOpen={question.isOpen}
          title="删除自定义工具？"
          description={`将删除「${question.tool.name}」及其配置，此操作无法撤销。`}
          confirmLabel={remove.isBusy ? "删除中…" : "删除工具"}
          tone="danger"
          isBusy={remove.isBusy}
          onConfirm={() => question.isOpen && remove.run(question.tool)}
          onCancel={close}
        />
      )}
    </>
  );
}

/**
 * Each text is held to one line, so a long address does not stretch the row, and has a tooltip
 * around it. Method and address appear only for tools with an HTTP configuration.
 */
function ToolDescription({ name, description, httpConfig }: ChatToolMeta) {
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-2.5 py-1 text-caption text-muted-foreground">
      <p className="flex items-baseline gap-2">
        <Tooltip>
          <span className="min-w-0 one-line text-control text-foreground">{name}</span>
        </Tooltip>
        {httpConfig && <span className="shrink-0 trimmed font-mono">{httpConfig.method}</span>}
      </p>
      <Tooltip>
        <p className="one-line">{description}</p>
      </Tooltip>
      {httpConfig && (
        <Tooltip>
          <p className="one-line font-mono">{httpConfig.urlTemplate}</p>
        </Tooltip>
      )}
    </div>
  );
}
