/*
 * Shows the dialog in which one bot's account, secret, default model and access are entered, for a
 * new bot as well as a stored one. What is typed is kept apart as edits laid over the stored
 * values, so saving a stored bot sends the touched fields and not the rest. Account and secret can
 * be tried before saving, and an edit that goes through change() drops the last test's answer.
 * Saving hands everything to desktopAPI.saveBot and closes the dialog after it succeeds.
 */
import { messagingPlatforms, type MessagingPlatform } from "@riziro/shared/bots";
import type { ConnectionTestResult, MessengerBot } from "@riziro/shared/messages";
import { PlugZap } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { useAction } from "../../../lib/use-action";
import { useTestAnswer } from "../../../lib/use-test-answer";
import { Button } from "../../../ui/button";
import { FormDialog } from "../../../ui/form-dialog";
import { SecretInput } from "../../../ui/secret-input";
import { TestResult } from "../../../ui/test-result";
import { TextField } from "../../../ui/text-field";
import { BotAccess, useBotPeople } from "./bot-access";
import { BotModel } from "./bot-model";

/** A platform on which people have apps, and each app stands for a bot. */
export interface AppPlatform {
  id: MessagingPlatform;
  introduction: string;
  accountLabel: string;
  secretLabel: string;
  /** Where people find what the form asks for. */
  guide: string;
  /** Its bots can begin with another model than the computer's agents. */
  hasOwnModel?: boolean;
}

interface BotFormProps {
  platform: AppPlatform;
  /** As it is now; without one there is a new one. */
  bot: MessengerBot | undefined;
  onClose(): void;
}

export function BotForm({ platform, bot, onClose }: BotFormProps) {
  const platformName = messagingPlatforms[platform.id];
  // The secret field begins empty even for a stored bot, so a secret is in the edits just when
  // somebody typed in that field.
  const stored = {
    name: bot?.name ?? `${platformName}助手`,
    account: bot?.account ?? "",
    secret: "",
    defaultWorkspaceId: bot?.defaultWorkspaceId,
    defaultChannelId: bot?.defaultChannelId,
    defaultModelId: bot?.defaultModelId,
  };
  // Holds touched fields only. As the stored values are worked out again in each render, a bot
  // that is updated while the dialog is open shows through wherever nothing was typed.
  const [edits, setEdits] = useState<Partial<typeof stored>>({});
  const values = { ...stored, ...edits };
  const people = useBotPeople(bot?.allowedUserIds ?? []);
  const { answer: result, ask, forget } = useTestAnswer<ConnectionTestResult>();
  const { name, account, secret, defaultWorkspaceId } = values;
  // A stored secret counts only for the account it was saved with. With "a1" stored, typing "a2"
  // makes this false and a secret is needed again, while " a1 " still matches because of the trim.
  const isStored = bot?.hasCredentials === true && account.trim() === bot.account;
  const hasCredentials = account.trim() !== "" && (secret !== "" || isStored);

  // The last test was made with the values before this edit, so its answer must not stay beside
  // the new ones.
  function change(next: typeof edits) {
    setEdits({ ...edits, ...next });
    forget();
  }
  const save = useAction("Bot 没能保存", async () => {
    // A new bot needs all values and begins enabled. For a stored one, sending the untouched
    // fields too could write old values over newer ones. The changes of people are spread last and
    // win over equal keys.
    const input = bot ? { ...edits, id: bot.id } : { ...values, enabled: true };
    await desktopAPI.saveBot(platform.id, { ...input, ...people.changes() });
    // A rejected save does not get this far, so the dialog stays open with what was typed.
    onClose();
  });
  const test = useAction("连接没能测试", async () => {
    // A rejection becomes an unsuccessful result, so it appears beside the button like any other
    // failed test.
    await ask(() =>
      desktopAPI
        .testBot(platform.id, account, secret)
        .catch((error) => ({ success: false, message: failureText(error) })),
    );
  });

  return (
    <FormDialog
      isOpen
      title={bot ? `编辑「${bot.name}」` : `添加${platformName} Bot`}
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
          placeholder={bot?.hasCredentials ? "已保存，留空则不更改" : ""}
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
          names={bot?.names}
          onWorkspace={(chosen) => change({ defaultWorkspaceId: chosen })}
        />
      </div>
    </FormDialog>
  );
}
