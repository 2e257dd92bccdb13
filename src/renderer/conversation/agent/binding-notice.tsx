/*
 * Tells why a session's channel and model cannot be used, and offers a button that leads on. The
 * status from useBinding picks the text, while the channels at hand decide whether the button
 * opens the model choice, the channel settings or the adding of a channel. Nothing is shown while
 * the status is ok or not known yet.
 */
import { fallbackModelLabel } from "@riziro/shared/models";
import { describeChannelRuntimeMismatch } from "@riziro/shared/sessions";
import { useAtomValue, useSetAtom } from "jotai";
import { TriangleAlert } from "lucide-react";
import { accountAtom } from "../../state/account/account";
import { channelsAtom } from "../../state/channels/channel-list";
import { addChannelAtom, openSettingsAtom } from "../../state/settings/settings-dialog";
import { Button } from "../../ui/button";
import { buildModelOptions } from "../models/model-options";
import { useBinding } from "./binding";

/**
 * Holds a text for each status but ok, which returns before the lookup.
 */
const texts = {
  unbound: "还没有可供 Agent 使用的模型渠道",
  channel_missing: "该会话绑定的渠道已被删除",
  channel_disabled: "该会话绑定的渠道已停用",
  model_unavailable: "该会话绑定的模型不可用",
  channels_unreadable: "模型渠道的配置无法读取，原因见设置",
};

/** Why nothing can be sent, and the way on. */
export function BindingNotice({ sessionId, onSelectModel }: { sessionId: string; onSelectModel(): void }) {
  const { status, runtime, channelId, modelId } = useBinding(sessionId);
  const channels = useAtomValue(channelsAtom) ?? [];
  const openSettings = useSetAtom(openSettingsAtom);
  const addChannel = useSetAtom(addChannelAtom);
  const { isAvailable, isLoggedIn } = useAtomValue(accountAtom);
  // Stands below the hooks, as they have to run on each render.
  if (!status || status === "ok") return null;
  /** The account's channels are there only while somebody is signed in. */
  const mayBeAccounts = status === "channel_missing" && isAvailable && !isLoggedIn;

  const channel = channels.find(({ id }) => id === channelId);
  // A description of the mismatch goes before the general text. Without a channel id, or with
  // unreadable channels, this is falsy and texts[status] is shown.
  const mismatch =
    status !== "channels_unreadable" &&
    channelId &&
    describeChannelRuntimeMismatch({ channelId, channel, sessionRuntime: runtime });
  // One model that the runtime can use is enough to offer the choice.
  const canChoose = buildModelOptions(channels, runtime).some((model) => !model.runtimeUnavailableReason);
  const leadsToList = channels.length > 0 || status === "channels_unreadable";
  // Without a usable model, existing channels lead to their settings, and so do unreadable ones,
  // where an empty list does not mean that there are none. Only a list that is really empty leads
  // to adding a channel.
  const goOn = canChoose ? onSelectModel : leadsToList ? () => openSettings("channels") : addChannel;
  return (
    <div
      role="status"
      className="mx-2 mt-2 flex cursor-default items-center gap-2 rounded-md bg-warning-soft py-1.5 pr-1.5 pl-2.5 text-control"
    >
      <TriangleAlert aria-hidden className="size-4 shrink-0 text-warning" />
      <span className="min-w-0 flex-1">
        {mayBeAccounts
          ? "该会话绑定的渠道不在了。如果它来自团队账号，请先登录"
          : status === "unbound" && canChoose
            ? "该会话还没有选择模型"
            : mismatch || texts[status]}
        {modelId && status !== "unbound" && `：${fallbackModelLabel(modelId)}`}
      </span>
      {mayBeAccounts && (
        <Button size="small" onClick={() => openSettings("account")}>
          登录
        </Button>
      )}
      <Button size="small" onClick={() => goOn()}>
        {canChoose ? "重新选择模型" : "前往设置"}
      </Button>
    </div>
  );
}
