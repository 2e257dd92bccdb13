import type { ConnectionTestResult } from "@riziro/shared/messages";
import { PlugZap } from "lucide-react";
import { useState } from "react";
import { failureText } from "../../lib/failure-text";
import { useAction } from "../../lib/use-action";
import { useTestAnswer } from "../../lib/use-test-answer";
import { Button } from "../../ui/button";
import { FormDialog } from "../../ui/form-dialog";
import { SecretInput } from "../../ui/secret-input";
import { TestResult } from "../../ui/test-result";
import { TextField } from "../../ui/text-field";
import { BotAccess, useBotPeople, type PeopleNames } from "./bot-access";
import { BotModel } from "./bot-model";
import type { BotPlatform, BotSettings, StoredBotSettings } from "./platforms";

interface BotFormProps {
  platform: BotPlatform;
  bot: BotSettings | StoredBotSettings;
  names: PeopleNames;
  onSaved(): void;
  onClose(): void;
}

export function BotForm({ platform, bot, names, onSaved, onClose }: BotFormProps) {
  const [values, setValues] = useState(bot);
  const people = useBotPeople(bot.allowedUserIds);
  const { answer: result, ask, forget } = useTestAnswer<ConnectionTestResult>();
  const { name, account, secret, defaultWorkspaceId } = values;
  const isNew = bot.id === undefined;
  const hasSecret = "hasCredentials" in bot && bot.hasCredentials;
  const hasCredentials = account.trim() !== "" && (secret !== "" || (hasSecret && account.trim() === bot.account));

  function change(next: Partial<BotSettings>) {
    setValues({ ...values, ...next });
    forget();
  }
  const save = useAction("Bot 没能保存", async () => {
    await platform.save({ ...values, allowedUserIds: people.ids() });
    onSaved();
  });
  const test = useAction("连接没能测试", async () => {
    await ask(() => platform.test(account, secret).catch((error) => ({ success: false, message: failureText(error) })));
  });

  return (
    <FormDialog
      isOpen
      title={isNew ? `添加${platform.label} Bot` : `编辑「${bot.name}」`}
      description={platform.guide}
      onClose={onClose}
      canSubmit={hasCredentials && name.trim() !== ""}
      isBusy={save.isBusy}
      onSubmit={save.run}
    >
      <div className="flex flex-col gap-4">
        <TextField label="名称" value={name} onChange={(text) => change({ name: text })} />
        <TextField label={platform.accountLabel} value={account} onChange={(text) => change({ account: text })} />
        <SecretInput
          label={platform.secretLabel}
          placeholder={hasSecret ? "已保存，留空则不更改" : ""}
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
        {platform.hasOwnModel && <BotModel choice={values} onChange={change} />}
        <BotAccess
          workspaceId={defaultWorkspaceId}
          people={people}
          names={names}
          onWorkspace={(chosen) => change({ defaultWorkspaceId: chosen })}
        />
      </div>
    </FormDialog>
  );
}
