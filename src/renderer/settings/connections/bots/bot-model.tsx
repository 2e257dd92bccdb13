/*
 * Offers the models with which a bot's new chats can begin, and hands the pick on as a channel id
 * and a model id. An option of the select carries one string, so the pair travels as JSON text,
 * written by valueOf and parsed when an option is picked.
 */
import { isChannelAgentUsable } from "@riziro/shared/providers";
import { useAtomValue } from "jotai";
import { desktopChannelsAtom } from "../../../state/channels/channel-list";
import { Select } from "../../../ui/select";

interface ModelChoice {
  defaultChannelId?: string | undefined;
  defaultModelId?: string | undefined;
}

const USUAL = "";
/**
 * Channel "c1" with model "m1" becomes ["c1","m1"]. Options and the current choice must both be
 * written here, as the select can only match them when the texts are equal.
 */
const valueOf = ({ defaultChannelId = "", defaultModelId = "" }: ModelChoice) =>
  defaultChannelId && JSON.stringify([defaultChannelId, defaultModelId]);

/** With which model a bot's agents begin. */
export function BotModel({ choice, onChange }: { choice: ModelChoice; onChange(choice: ModelChoice): void }) {
  const channels = useAtomValue(desktopChannelsAtom) ?? [];
  // Takes enabled models of usable channels only. A stored choice that has since been disabled
  // matches no option, and the placeholder says so.
  const offered = channels.filter(isChannelAgentUsable).flatMap((channel) =>
    channel.models
      .filter(({ enabled }) => enabled)
      .map(({ id, name }) => ({
        value: valueOf({ defaultChannelId: channel.id, defaultModelId: id }),
        label: `${channel.name} / ${name}`,
      })),
  );
  return (
    <Select
      label="默认模型"
      description="新聊天的会话使用这个模型。在聊天里用 /model 也能更改。"
      options={[{ value: USUAL, label: "使用全局默认" }, ...offered]}
      value={valueOf(choice)}
      placeholder="所选模型已停用"
      onChange={(value) => {
        // The reverse of valueOf. The global default sets both ids to USUAL, so in the form's
        // edits both cover the stored ones.
        const [defaultChannelId, defaultModelId] = value ? (JSON.parse(value) as [string, string]) : [USUAL, USUAL];
        onChange({ defaultChannelId, defaultModelId });
      }}
    />
  );
}
