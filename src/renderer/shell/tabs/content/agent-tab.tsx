/*
 * Draws an agent session once the list of sessions has been read, and hands the conversation a
 * notice about its folder as welcome. After a failed reading there is a notice instead, whose
 * retry raises a counter in the store.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { AgentView, WithFilePanel } from "../../../conversation/agent";
import { sessionRefreshTriggerAtom } from "../../../state";
import { agentListStatusAtom } from "../../../state/agents";
import { StatusNotice } from "../../../ui/status-notice";
import { WorkingPlace } from "./working-place";

/** The tabs are there before the agent sessions have been read. */
export function AgentTab({ sessionId }: { sessionId: string }) {
  const status = useAtomValue(agentListStatusAtom);
  const refresh = useSetAtom(sessionRefreshTriggerAtom);
  if (status === "error")
    return <StatusNotice message="会话列表加载失败" onRetry={() => refresh((count) => count + 1)} />;
  // With any status but "error" and "ready" this is false, which React draws as nothing.
  return (
    status === "ready" && (
      <WithFilePanel sessionId={sessionId}>
        <AgentView sessionId={sessionId} welcome={<WorkingPlace sessionId={sessionId} />} />
      </WithFilePanel>
    )
  );
}
