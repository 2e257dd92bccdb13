import type { Channel } from "@riziro/shared/messages";
import { nextChannelForAgents, toldOfNextChannel } from "@riziro/shared/providers";
import type { AppSettings } from "@riziro/shared/settings";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";

/** Which channels agents may use, and with which of them a new conversation begins. */
type AgentDefaults = Pick<AppSettings, "agentChannelIds" | "agentChannelId" | "agentModelId">;

/** The first channel that agents can use also serves new conversations, with its first model. */
function withChannel(defaults: AgentDefaults, channel: Channel): AgentDefaults {
  const { id } = channel;
  const { agentChannelIds = [], agentChannelId } = defaults;
  return {
    agentChannelIds: [...new Set([...agentChannelIds, id])],
    ...(!agentChannelId && { agentChannelId: id, agentModelId: firstModelOf(channel) }),
  };
}

/** Another channel takes its place: bots and other programs would be refused without one, and nobody would notice here. */
export async function withoutChannel(defaults: AgentDefaults, id: string): Promise<AgentDefaults> {
  const agentChannelIds = (defaults.agentChannelIds ?? []).filter((other) => other !== id);
  if (defaults.agentChannelId !== id) return { agentChannelIds };
  const channels = await desktopAPI.listChannels({ localOnly: true });
  const next = nextChannelForAgents(channels, agentChannelIds);
  return { agentChannelIds, agentChannelId: next?.id, agentModelId: next && firstModelOf(next) };
}

const firstModelOf = ({ models }: Channel): string | undefined => models.find(({ enabled }) => enabled)?.id;

async function tellOfReplacement(id: string): Promise<void> {
  const channel = (await desktopAPI.listChannels({ localOnly: true })).find((one) => one.id === id);
  if (!channel) return;
  const { title, text } = toldOfNextChannel(channel);
  toast.warning(title, { description: text });
}

let lastChange: Promise<unknown> = Promise.resolve();

/** One change after the other, so that two channels that are switched together both get into the settings. */
function changeAgentDefaults(
  change: (defaults: AgentDefaults) => AgentDefaults | Promise<AgentDefaults>,
): Promise<unknown> {
  const saved = lastChange.then(async () => {
    const before = await desktopAPI.getSettings();
    const changes = await change(before);
    await desktopAPI.updateSettings(changes);
    const { agentChannelId } = changes;
    if (before.agentChannelId && agentChannelId && agentChannelId !== before.agentChannelId) {
      await tellOfReplacement(agentChannelId);
    }
  });
  lastChange = saved.catch(() => {});
  return saved;
}

export const forgetForAgents = (id: string): Promise<unknown> =>
  changeAgentDefaults((defaults) => withoutChannel(defaults, id));

/** Called when a channel begins or ceases to be usable for agents. */
export function followAgentAvailability(channel: Channel, isUsable: boolean): Promise<unknown> {
  return changeAgentDefaults((defaults) =>
    isUsable ? withChannel(defaults, channel) : withoutChannel(defaults, channel.id),
  );
}
