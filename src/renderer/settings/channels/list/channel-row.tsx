/*
 * Draws one channel of the list and carries out its switch and its deletion. Both go through the
 * home held in `channelHomeAtom`, which saves the change, names the list to update and is told
 * afterwards, so that what depends on the channel can follow. The row changes the shared list only
 * after the home has accepted a change, and draws itself from the `channel` it is given. Deleting
 * first passes through a confirmation.
 */
import type { Channel } from "@riziro/shared/messages";
import { chosenRuntimes, describeProvider, experimentOf, isChannelAgentUsable } from "@riziro/shared/providers";
import { agentRuntimeLabel } from "@riziro/shared/sessions";
import { useAtomValue, useStore } from "jotai";
import { Pencil, Trash2 } from "lucide-react";
import { useState } from "react";
import { toast } from "../../../lib/toast";
import { showChannelAtom } from "../../../state/channels/channel-list";
import { ProviderLogo } from "../../../controls/channels/provider-logo";
import { useAction } from "../../../lib/use-action";
import { Badge } from "../../../ui/badge";
import { Confirmation } from "../../../ui/confirmation";
import { IconButton } from "../../../ui/icon-button";
import { SettingRow } from "../../../ui/setting-row";
import { Switch } from "../../../ui/switch";
import { channelHomeAtom } from "../channel-home";
import type { Store } from "../editor/channel-editor";

interface ChannelRowProps {
  channel: Channel;
  /** The user comes back from editing it. */
  isEntrance: boolean;
  onEdit(): void;
}

/** A channel in the list. A click anywhere but on its controls opens it. */
export function ChannelRow({ channel, isEntrance, onEdit }: ChannelRowProps) {
  const { id, name, provider, models, enabled } = channel;
  const store = useStore();
  const home = useAtomValue(channelHomeAtom);
  const [isAsking, setIsAsking] = useState(false);

  const toggle = useAction("渠道状态保存失败，请重试", async () => {
    try {
      // The list takes the record that the home returns, not a local flip of `enabled`, and agent
      // usability is judged from that same record.
      const updated = await home.update(id, { enabled: !enabled });
      store.set(showChannelAtom, updated, home.listAtom);
      await home.usabilityChanged(updated, isChannelAgentUsable(updated));
    } catch (error) {
      console.error("[渠道设置] 切换渠道状态失败:", error);
      // Thrown on after logging, so that the failure reaches `useAction`, which holds the message
      // for it.
      throw error;
    }
  });
  const remove = useAction("渠道删除失败，请重试", () => deleteChannel(store, id));
  // Either action blocks the controls of both, so a channel can't be switched while it is being
  // deleted.
  const isBusy = toggle.isBusy || remove.isBusy;

  const enabledModels = models.filter((model) => model.enabled).length;
  const providerLabel = describeProvider(provider)?.label ?? provider;
  // The inner div stops clicks from reaching `onEdit` on the row. It also wraps the confirmation,
  // because React events bubble along the component tree even out of a portal. The icon buttons
  // are merely transparent until hover or focus, so the keyboard still reaches them, and focusing
  // the pencil on return makes them visible.
  return (
    <div onClick={onEdit} className="group transition-colors first:rounded-t-lg last:rounded-b-lg hover:bg-hover">
      <SettingRow
        icon={<ProviderLogo provider={provider} isLarge />}
        label={name}
        description={providerLabel + (enabledModels > 0 ? ` · ${enabledModels} 个模型已启用` : "")}
      >
        <div onClick={(event) => event.stopPropagation()} className="flex items-center gap-2">
          <RuntimeBadges channel={channel} />
          <span className="flex opacity-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100">
            <IconButton label="编辑" icon={<Pencil />} disabled={isBusy} autoFocus={isEntrance} onClick={onEdit} />
            <IconButton label="删除" icon={<Trash2 />} disabled={isBusy} onClick={() => setIsAsking(true)} />
          </span>
          <Switch
            aria-label={`启用 ${name} 渠道`}
            checked={toggle.isBusy ? !enabled : enabled}
            isBusy={isBusy}
            onChange={() => toggle.run()}
          />
          <Confirmation
            isOpen={isAsking}
            title={`删除渠道「${name}」？`}
            description="保存的 API Key 会一起删除，正在使用它的对话、Agent 会话、定时任务、预设和 Bot 需要改选其他模型。删除后无法恢复。"
            confirmLabel="删除渠道"
            tone="danger"
            isBusy={remove.isBusy}
            onConfirm={remove.run}
            onCancel={() => setIsAsking(false)}
          />
        </div>
      </SettingRow>
    </div>
  );
}

async function deleteChannel(store: Store, id: string): Promise<void> {
  // Read once, so that all steps work on the same home even if the atom changes during a wait.
  const home = store.get(channelHomeAtom);
  try {
    await home.remove(id);
  } catch (error) {
    console.error("[渠道设置] 删除渠道失败:", error);
    throw error;
  }
  // The channel is gone by now, so a failure here is caught and only shown. If it were thrown, the
  // row would stay in the list and the deletion would be reported as failed.
  await home.removed(id).catch(() => toast.error("渠道已删除，但默认模型设置保存失败"));
  // A list that is still null stays null; removing the last channel leaves an empty array instead.
  store.set(home.listAtom, (channels) => channels?.filter((channel) => channel.id !== id) ?? null);
}

/**
 * Each begins with a blank because it is joined directly to the runtime's label.
 */
const marks = { on: " 实验", off: " 实验未启用" };

/** The agent engines that a channel serves. */
function RuntimeBadges({ channel }: { channel: Channel }) {
  // Judged once for the channel, so its badges share one tone and one mark.
  const experiment = experimentOf(channel);
  return chosenRuntimes(channel).map((runtime) => (
    <Badge key={runtime} tone={experiment ? "warning" : "neutral"}>
      {agentRuntimeLabel(runtime) + (experiment ? marks[experiment] : "")}
    </Badge>
  ));
}
