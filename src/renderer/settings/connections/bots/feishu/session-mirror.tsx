/*
 * Edits the setting that mirrors sessions from this computer into Feishu chats. The mode and the
 * bot live in one app setting, while the person the chats are for is saved on the bot itself. The
 * rows depend on each other: the bot choice and the account choice appear only while mirroring is
 * on, and the account row follows the bot that is in effect.
 */
import type { MessengerBot } from "@riziro/shared/messages";
import { useSetAtom } from "jotai";
import { desktopAPI } from "../../../../lib/desktop-api";
import { useAction } from "../../../../lib/use-action";
import { updateAppSettingsAtom, useAppSetting } from "../../../../state/settings/app-settings";
import { Select } from "../../../../ui/select";
import { SettingGroup } from "../../../../ui/setting-group";
import { SettingRow } from "../../../../ui/setting-row";
import { Switch } from "../../../../ui/switch";
import { usePlatformBots } from "../use-platform-bots";

/**
 * The option that stands for no fixed bot. Picking it saves the setting without a `botId`.
 */
const FIRST = "";

/** What is done at the computer, followed from the phone. */
export function SessionMirror() {
  const all = usePlatformBots("feishu").value?.bots ?? [];
  const mirror = useAppSetting("feishuSessionMirror");
  const update = useSetAtom(updateAppSettingsAtom);
  // Undefined when no bot was picked or the picked one no longer exists; both then count as the
  // first enabled bot.
  const chosen = all.find(({ id }) => id === mirror.botId);
  /** The chosen one stays to be seen when it is switched off: it is why nothing is shown. */
  const bots = all.filter((bot) => bot.enabled || bot === chosen);
  const isOn = mirror.mode === "stream";
  // A picked bot stays in effect even when it is disabled. Without a pick, and with A disabled and
  // B and C enabled, this is B.
  const mirroring = chosen ?? all.find(({ enabled }) => enabled);
  // Writes the whole setting. The switch spreads `mirror`, so the picked bot survives turning the
  // mirror off and on.
  const save = (next: typeof mirror) => void update({ feishuSessionMirror: next }, "会话镜像没能保存");
  return (
    <SettingGroup title="会话镜像">
      <SettingRow
        label="在飞书里跟进电脑上的会话"
        description="你在电脑上发起任务时，Bot 为那个会话建一个只有你和它的群，实时显示进展；在群里回复就能接着做。先在飞书里和 Bot 说一句话，它才认识你。"
      >
        <Switch
          aria-label="会话镜像"
          checked={isOn}
          onChange={(checked) => save({ ...mirror, mode: checked ? "stream" : "off" })}
        />
      </SettingRow>
      {isOn && (bots.length > 1 || chosen?.enabled === false) && (
        <SettingRow label="由哪个 Bot 显示">
          <Select
            options={[
              { value: FIRST, label: `第一个启用的 Bot` },
              ...bots.map(({ id, name, enabled }) => ({ value: id, label: enabled ? name : `${name}（未启用）` })),
            ]}
            value={chosen?.id ?? FIRST}
            onChange={(botId) => save({ mode: mirror.mode, ...(botId && { botId }) })}
          />
        </SettingRow>
      )}
      {isOn && mirroring && <OwnAccount bot={mirroring} />}
    </SettingGroup>
  );
}

/** Several people may use a bot, and only one of them sits at this computer. */
function OwnAccount({ bot }: { bot: MessengerBot }) {
  const { id, allowedUserIds, personId, names } = bot;
  // Sends only the id and the new person. The select keeps showing `personId` from the bot, so the
  // choice appears once the changed bot arrives.
  const choose = useAction("没能更改", async (next: string) => {
    await desktopAPI.saveBot("feishu", { id, personId: next });
  });
  // Hidden when there is nothing to decide: nobody is allowed, or the only allowed person is
  // already set. One allowed person without a `personId` still gets the row, since somebody has to
  // confirm the account.
  if (allowedUserIds.length === 0 || (allowedUserIds.length === 1 && personId)) return null;
  return (
    <SettingRow
      label="你在飞书里的账号"
      description={personId ? "群只和这个人建，其他能用这个 Bot 的人看不到。" : "选好之前不会建群，没有人看得到。"}
    >
      <Select
        aria-label="你在飞书里的账号"
        placeholder="请选择"
        disabled={choose.isBusy}
        options={allowedUserIds.map((userId) => ({ value: userId, label: names[userId] ?? userId }))}
        value={personId ?? ""}
        onChange={choose.run}
      />
    </SettingRow>
  );
}
