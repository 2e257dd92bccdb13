/*
 * Edits the WeChat settings in a dialog: the workspace is held in state here, the allowed people
 * in what useBotPeople returns. The config only gives both their starting values, and enabled goes
 * back into the save unchanged.
 */
import type { WeChatConfig } from "@riziro/shared/messages";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { FormDialog } from "../../../ui/form-dialog";
import { BotAccess, useBotPeople } from "../bot-access";

export function WeChatForm({ config, onClose }: { config: WeChatConfig; onClose(): void }) {
  const { enabled, allowedUserIds = [] } = config;
  const [defaultWorkspaceId, setWorkspaceId] = useState(config.defaultWorkspaceId);
  const people = useBotPeople(allowedUserIds);
  const save = useAction("微信设置没能保存", async () => {
    await desktopAPI.saveWeChatConfig({ enabled, defaultWorkspaceId, allowedUserIds: people.ids() });
    // Reached only once the save has resolved, so a failed one leaves the dialog open.
    onClose();
  });
  return (
    <FormDialog
      isOpen
      title="微信设置"
      description="扫码的人总是可以使用，不必列出。"
      onClose={onClose}
      isBusy={save.isBusy}
      onSubmit={save.run}
    >
      <div className="flex flex-col gap-4">
        <BotAccess workspaceId={defaultWorkspaceId} people={people} onWorkspace={setWorkspaceId} />
      </div>
    </FormDialog>
  );
}
