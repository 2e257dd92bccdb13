/** Which channels agents can use, and with which of them they go on. */
import type { Channel } from "../messages";
import { AGENT_RUNTIMES, type AgentRuntime } from "../sessions/agent-runtimes";
import { channelSupportsAgentRuntime, runtimesOfProvider } from "./channel-runtimes";
import { describeProvider } from "./directory";

interface AgentFields {
  provider: string;
  agentExperimentalEnabled?: boolean | undefined;
  agentRuntimes?: readonly AgentRuntime[] | undefined;
}

type AgentChannel = AgentFields & Pick<Channel, "id" | "enabled"> & { models: readonly { enabled: boolean }[] };

/** With some providers agents are an experiment, which the user switches on. */
export function experimentOf({ provider, agentExperimentalEnabled }: AgentFields): "on" | "off" | undefined {
  if (!describeProvider(provider)?.isExperiment) return undefined;
  return agentExperimentalEnabled ? "on" : "off";
}

/** The engines that are switched on for the channel, among those that its provider can serve. */
export function chosenRuntimes(channel: AgentFields): AgentRuntime[] {
  return runtimesOfProvider(channel.provider).filter((runtime) => channelSupportsAgentRuntime(channel, runtime));
}

/** The engines whose agents can really use the channel. */
export const servedRuntimes = (channel: AgentFields): AgentRuntime[] =>
  experimentOf(channel) === "off" ? [] : chosenRuntimes(channel);

/** Whether it may serve an engine for which older channels had to be chosen. */
export const isOpenTo = (
  runtime: AgentRuntime,
  { id, agentRuntimes }: Pick<AgentChannel, "id" | "agentRuntimes">,
  chosenChannelIds: readonly string[],
): boolean =>
  !AGENT_RUNTIMES[runtime].needsChosenChannel || agentRuntimes !== undefined || chosenChannelIds.includes(id);

export const isChannelAgentUsable = (channel: AgentFields & Pick<Channel, "enabled">): boolean =>
  channel.enabled && servedRuntimes(channel).length > 0;

/** Whether agents can go on with it. A default that cannot is replaced. */
export const servesAgents = (channel: Omit<AgentChannel, "id">): boolean =>
  isChannelAgentUsable(channel) && channel.models.some(({ enabled }) => enabled);

/** What takes the place of a default that is gone. One that was chosen for agents comes before what only can serve them. */
export function nextChannelForAgents<Own extends AgentChannel>(
  channels: readonly Own[],
  chosenChannelIds: readonly string[],
): Own | undefined {
  const usable = channels.filter(servesAgents);
  return (
    usable.find(({ id }) => chosenChannelIds.includes(id)) ??
    usable.find((channel) => servedRuntimes(channel).some((runtime) => isOpenTo(runtime, channel, chosenChannelIds)))
  );
}

/** From now on the person's words go to somebody else, and nobody has asked them. */
export const toldOfNextChannel = ({ name }: Pick<Channel, "name">) => ({
  title: `Agent 的默认渠道换成了「${name}」`,
  text: "原来的渠道已经不在或停用。Bot 和新的 Agent 会话从现在起使用它。要换成别的，在新会话里选择模型。",
});
