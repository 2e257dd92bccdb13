/*
 * Shows the settings shared by the bots of all platforms: the global default workspace, and a list
 * of the chat commands. The workspace passes through two stages. A choice is first kept in the
 * component and shown at once, and only the button writes it to the app settings. Until something
 * is chosen, the stored setting is shown.
 */
import { chatCommands, WITHOUT_COMMAND } from "@riziro/shared/bots";
import { useSetAtom } from "jotai";
import { useState } from "react";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { updateAppSettingsAtom, useAppSetting } from "../../../state/settings/app-settings";
import { Button } from "../../../ui/button";
import { Notice } from "../../../ui/notice";
import { Select } from "../../../ui/select";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { StatusNotice } from "../../../ui/status-notice";
import { useBotPlaces } from "./use-bot-places";

/**
 * Stands for the option of having no default workspace, as the select needs a string for each
 * option.
 */
const NONE = "";

/** What holds for the bots of all platforms. */
export function BotDefaults() {
  return (
    <div className="flex flex-col gap-6">
      <DefaultWorkspace />
      <SettingGroup title="机器人命令" description="在任意机器人平台中发送以下命令（括号内为简写）">
        {chatCommands.map(({ name, short, purpose }) => (
          <SettingRow key={name} label={<code>{`/${name}${short ? ` (/${short})` : ""}`}</code>}>
            <span className="text-control text-muted-foreground">{purpose}</span>
          </SettingRow>
        ))}
        <p className="px-4 py-3 text-control text-muted-foreground">{WITHOUT_COMMAND}</p>
      </SettingGroup>
    </div>
  );
}

/**
 * The select and its button appear only when the places have been read and at least one workspace
 * is not archived. Before that, a notice tells of loading or failure and offers a retry.
 */
function DefaultWorkspace() {
  const places = useBotPlaces();
  const workspaces = places.workspaces.filter(({ archived }) => !archived);
  const storedId = useAppSetting("botWorkspaceId");
  // Undefined means that nothing has been chosen here yet, which differs from having chosen NONE.
  const [chosenId, setChosenId] = useState<string>();
  const update = useSetAtom(updateAppSettingsAtom);
  // Choosing "不指定" sets NONE, which is a string and so wins over storedId in the ?? test. The
  // lookup then finds no workspace and yields NONE. A stored id whose workspace is archived or
  // gone ends there too, so the select never holds a value that it has no option for.
  const value = workspaces.find(({ id }) => id === (chosenId ?? storedId))?.id ?? NONE;
  // Saves what the select shows, not merely what was chosen: with "w1" stored and nothing touched,
  // "w1" is written again.
  const save = useAction("保存失败", async () => {
    if (await update({ botWorkspaceId: value || undefined }, "保存失败")) toast.success("默认配置已保存");
  });
  return (
    <SettingGroup title="默认配置" description="所有机器人平台发起新会话时使用的默认设置">
      <div className="p-4">
        <Notice title="工作区按三层决定，优先级从高到低：">
          <ol>
            <li>1. 该聊天的绑定（在「远程连接」对应平台的「聊天绑定」里查看或解除）</li>
            <li>
              2. 该 Bot 的默认工作区（在聊天里用 <code>/ws</code> 切换会写回 Bot 配置）
            </li>
            <li>3. 这里的全局默认工作区（上面两层都没设置时才生效）</li>
          </ol>
        </Notice>
      </div>
      {!places.isRead ? (
        <StatusNotice
          isLoading={places.isLoading}
          message={places.isLoading ? "加载中..." : "加载默认工作区失败，请重试"}
          onRetry={places.reload}
        />
      ) : workspaces.length === 0 ? (
        <p className="px-4 py-3 text-control">暂无工作区。请先在「配置」中创建工作区。</p>
      ) : (
        <SettingRow label="默认工作区" description="通过机器人发起新会话时自动使用的工作区">
          <Select
            placeholder="选择工作区"
            options={[
              { value: NONE, label: "不指定" },
              ...workspaces.map(({ id, name }) => ({ value: id, label: name })),
            ]}
            value={value}
            onChange={setChosenId}
          />
          <Button isBusy={save.isBusy} onClick={() => save.run()}>
            {save.isBusy ? "保存中..." : "保存默认配置"}
          </Button>
        </SettingRow>
      )}
    </SettingGroup>
  );
}
