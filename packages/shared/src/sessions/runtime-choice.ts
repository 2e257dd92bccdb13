import { channelSupportsAgentRuntime } from "../providers";
import { AGENT_RUNTIME_IDS, agentRuntimeLabel, type AgentRuntime } from "./agent-runtimes";
import type { AgentSessionRecord, AgentSessionRuntimeState } from "./session-record";

/** An engine cannot take over what another one has begun, nor what a session came from. */
export function canSwitchAgentRuntime(
  session: (Partial<AgentSessionRecord> & AgentSessionRuntimeState) | null | undefined,
): boolean {
  if (!session || session.agentRuntimeLocked === true) return false;
  if (session.agentRuntimeLocked !== false && !session.draft) return false;
  return !(
    session.sdkSessionId ||
    session.piSessionFile ||
    hasEntries(session.piEntryBindings) ||
    hasEntries(session.piFileCheckpoints) ||
    session.forkSourceSdkSessionId ||
    session.forkSourceDir ||
    session.resumeAtMessageUuid ||
    session.parentSessionId ||
    session.explorationParentSessionId ||
    session.sourceAutomationId
  );
}

const hasEntries = (record: Record<string, unknown> | undefined) => Object.keys(record ?? {}).length > 0;

interface ChannelChoice {
  channelId?: string | null;
  channel?: { name?: string; enabled: boolean; provider: string; agentRuntimes?: readonly AgentRuntime[] } | null;
  sessionRuntime: AgentRuntime;
}

/** Why the chosen channel cannot serve the session; null when it can, or when there is none to judge. */
export function describeChannelRuntimeMismatch({ channelId, channel, sessionRuntime }: ChannelChoice): string | null {
  if (!channelId || !channel?.enabled || channelSupportsAgentRuntime(channel, sessionRuntime)) return null;
  const name = channel.name ? `「${channel.name}」` : "";
  const beginning = `当前会话使用 ${agentRuntimeLabel(sessionRuntime)} 引擎，所选渠道${name}`;
  const served = AGENT_RUNTIME_IDS.filter((runtime) => channelSupportsAgentRuntime(channel, runtime));
  return served.length > 0
    ? `${beginning}只支持 ${served.map(agentRuntimeLabel).join("、")} 引擎；请新建会话后再选择`
    : `${beginning}没有开启 Agent 对话；请重新选择模型`;
}
