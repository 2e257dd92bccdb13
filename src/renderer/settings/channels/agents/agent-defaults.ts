import type { Channel } from "@riziro/shared/messages";
import type { AppSettings } from "@riziro/shared/settings";
import { desktopAPI } from "../../../lib/desktop-api";
import { announceSettingsChange } from "../../../state/settings/app-settings";

/** Which channels agents may use, and with which of them a new conversation begins. */
type AgentDefaults = Pick<AppSettings, "agentChannelIds" | "agentChannelId" | "agentModelId">;

/** The first channel that agents can use also serves new conversations, with its first model. */
function withChannel(defaults: AgentDefaults, { id, models }: Channel): AgentDefaults {
  const { agentChannelIds = [], agentChannelId } = defaults;
  return {
    agentChannelIds: [...new Set([...agentChannelIds, id])],
    ...(!agentChannelId && { agentChannelId: id, agentModelId: models.find(({ enabled }) => enabled)?.id }),
  };
}

export function withoutChannel({ agentChannelIds = [], agentChannelId }: AgentDefaults, id: string): AgentDefaults {
  return {
    agentChannelIds: agentChannelIds.filter((other) => other !== id),
    ...(agentChannelId === id && { agentChannelId: undefined, agentModelId: undefined }),
  };
}

let lastChange: Promise<unknown> = Promise.resolve();

/** One change after the other, so that two channels that are switched together both get into the settings. */
export function changeAgentDefaults(change: (defaults: AgentDefaults) => AgentDefaults): Promise<unknown> {
  const saved = lastChange.then(async () => desktopAPI.updateSettings(change(await desktopAPI.getSettings())));
  lastChange = saved.then(announceSettingsChange, () => {});
  return saved;
}

/** Called when a channel begins or ceases to be usable for agents. */
export function followAgentAvailability(channel: Channel, isUsable: boolean): Promise<unknown> {
  return changeAgentDefaults((defaults) =>
    isUsable ? withChannel(defaults, channel) : withoutChannel(defaults, channel.id),
  );
}
