import type { WeChatConfig } from "@riziro/shared/messages";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { BotAccess, peopleIn } from "../bot-access";

export function WeChatForm({ config, onClose }: { config: WeChatConfig; onClose(): void }) {
  const { enabled, allowedUserIds = [] } = config;
  const [defaultWorkspaceId, setWorkspaceId] = useState(config.defaultWorkspaceId);
  const [people, setPeople] = useState(allowedUserIds.join("\n"));
  const save = useAction("微信设置没能保存", async () => {
    await desktopAPI.saveWeChatConfig({ enabled, defaultWorkspaceId, allowedUserIds: peopleIn(people) });
    onClose();
  });
  return (
    <Dialog
      isOpen
      title="微信设置"
      description="扫码的人总是可以使用，不必列出。"
      onClose={onClose}
      onSubmit={() => save.run()}
      actions={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button type="submit" kind="primary" isBusy={save.isBusy}>
            保存
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <BotAccess workspaceId={defaultWorkspaceId} people={people} onWorkspace={setWorkspaceId} onPeople={setPeople} />
      </div>
    </Dialog>
  );
}
