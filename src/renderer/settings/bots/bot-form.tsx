import type { ConnectionTestResult } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { PlugZap } from "lucide-react";
import { useState } from "react";
import { failureText } from "../../lib/failure-text";
import { useAction } from "../../lib/use-action";
import { agentWorkspacesAtom } from "../../state/agents/workspaces";
import { Button } from "../../ui/button";
import { Dialog } from "../../ui/dialog";
import { SecretInput } from "../../ui/secret-input";
import { Select } from "../../ui/select";
import { TestResult } from "../../ui/test-result";
import { TextArea } from "../../ui/text-area";
import { TextField } from "../../ui/text-field";
import type { BotPlatform, BotSettings } from "./platforms";

interface BotFormProps {
  platform: BotPlatform;
  bot: BotSettings;
  onSaved(): void;
  onClose(): void;
}

/** The workspace that the person has set for all bots. */
const USUAL = "";

export function BotForm({ platform, bot, onSaved, onClose }: BotFormProps) {
  const [values, setValues] = useState(bot);
  const [people, setPeople] = useState(bot.allowedUserIds.join("\n"));
  const [result, setResult] = useState<ConnectionTestResult | null>(null);
  const workspaces = useAtomValue(agentWorkspacesAtom).filter(({ archived }) => !archived);
  const { name, account, secret, defaultWorkspaceId = USUAL } = values;
  const isNew = bot.id === undefined;
  const hasCredentials = account.trim() !== "" && (secret !== "" || (!isNew && account.trim() === bot.account));

  function change(next: Partial<BotSettings>) {
    setValues({ ...values, ...next });
    setResult(null);
  }
  const save = useAction("Bot 没能保存", async () => {
    const { defaultWorkspaceId: chosen, ...rest } = values;
    const allowedUserIds = people.split(/[\s,，;；]+/).filter(Boolean);
    await platform.save({ ...rest, allowedUserIds, ...(chosen && { defaultWorkspaceId: chosen }) });
    onSaved();
  });
  const test = useAction("连接没能测试", async () => {
    setResult(null);
    setResult(await platform.test(account, secret).catch((error) => ({ success: false, message: failureText(error) })));
  });

  return (
    <Dialog
      isOpen
      title={isNew ? `添加${platform.label} Bot` : `编辑「${bot.name}」`}
      description={platform.guide}
      onClose={onClose}
      onSubmit={() => hasCredentials && name.trim() && save.run()}
      actions={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button type="submit" kind="primary" isBusy={save.isBusy} disabled={!hasCredentials || !name.trim()}>
            保存
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <TextField label="名称" value={name} onChange={(text) => change({ name: text })} />
        <TextField label={platform.accountLabel} value={account} onChange={(text) => change({ account: text })} />
        <SecretInput
          label={platform.secretLabel}
          placeholder={isNew ? "" : "已保存，留空则不更改"}
          value={secret}
          onChange={(text) => change({ secret: text })}
        />
        <div className="flex items-start gap-3">
          <Button icon={<PlugZap />} isBusy={test.isBusy} disabled={!hasCredentials} onClick={() => test.run()}>
            测试连接
          </Button>
          <div role="status" className="min-w-0 flex-1 py-1.5">
            {result && <TestResult {...result} />}
          </div>
        </div>
        <Select
          label="默认工作区"
          description="新聊天的会话在这里工作。在聊天里用 /workspace 也能更改。"
          options={[
            { value: USUAL, label: "使用全局默认" },
            ...workspaces.map(({ id, name: label }) => ({ value: id, label })),
          ]}
          value={defaultWorkspaceId}
          onChange={(chosen) => change({ defaultWorkspaceId: chosen })}
        />
        <TextArea
          label="允许使用的人"
          description="每行一个用户 ID。列出的人可以通过这个 Bot 指挥这台电脑：运行命令，读取和修改文件。不知道 ID 时，先保存，再让对方发一条消息，然后在列表里点“允许”。"
          minHeight={64}
          value={people}
          onChange={setPeople}
        />
      </div>
    </Dialog>
  );
}
