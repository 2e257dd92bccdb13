/*
 * Edits the default workspace of the WeChat account and the people who may use it besides its
 * owner. Changes are held locally and sent together on submit.
 */
import type { MessengerBot } from "@riziro/shared/messages";
import { useState } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { useAction } from "../../../../lib/use-action";
import { FormDialog } from "../../../../ui/form-dialog";
import { BotAccess, useBotPeople } from "../bot-access";

interface WeChatFormProps {
  account: MessengerBot;
  /** Who may use it besides its owner. */
  others: readonly string[];
  onClose(): void;
}

export function WeChatForm({ account, others, onClose }: WeChatFormProps) {
  // Holds only what the user has touched. Until then the dialog shows the account's own workspace,
  // and saving sends no `defaultWorkspaceId`.
  const [edits, setEdits] = useState<{ defaultWorkspaceId?: string }>({});
  const people = useBotPeople(others);
  const save = useAction("微信设置没能保存", async () => {
    await desktopAPI.saveBot("wechat", { id: account.id, ...edits, ...people.changes() });
    // Reached only when the save has succeeded, so a failed one leaves the dialog open with its
    // edits.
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
        <BotAccess
          workspaceId={edits.defaultWorkspaceId ?? account.defaultWorkspaceId}
          people={people}
          onWorkspace={(defaultWorkspaceId) => setEdits({ defaultWorkspaceId })}
        />
      </div>
    </FormDialog>
  );
}
