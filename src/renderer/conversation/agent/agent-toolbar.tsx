/*
 * Shows the actions for a whole session: its exploration branches, search, rewind records and the
 * pin. The session's record comes from the shared store, and pinning writes the host's updated
 * record back there, so the button follows the stored state and holds none itself.
 */
import { useAtomValue, useStore } from "jotai";
import { Pin } from "lucide-react";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { agentStateOf, showAgentSession } from "../../state/agents";
import { IconButton } from "../../ui/icon-button";
import { ExplorationBranchesMenu } from "./forks/branches-menu";
import { RewindRecords } from "./rewind/rewind-records";
import { SessionSearch } from "./session-search";

/** What can be done with the session as a whole. It stands beside the tabs. */
export function AgentToolbar({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const session = useAtomValue(agentStateOf(sessionId).record);
  const pin = useAction("置顶失败", async () =>
    showAgentSession(store, await desktopAPI.togglePinAgentSession(sessionId)),
  );
  // Nothing is shown until there is a record, nor for a draft. The return has to stay below the
  // hooks, which must run in the same order on every render.
  if (!session || session.draft) return null;

  const { pinned = false } = session;
  // Children and explorations stand beneath another session.
  const isBeneath = session.parentSessionId ?? session.explorationParentSessionId;
  // The keys give search and records fresh state for another session. As siblings they need
  // different keys, hence the prefix on the second.
  return (
    <div role="toolbar" aria-label="会话操作" className="flex shrink-0 items-center">
      <ExplorationBranchesMenu sessionId={sessionId} />
      <SessionSearch key={sessionId} sessionId={sessionId} />
      <RewindRecords key={`records:${sessionId}`} sessionId={sessionId} />
      {!isBeneath && (
        <IconButton
          label={pinned ? "取消置顶" : "置顶会话"}
          tooltipSide="bottom"
          aria-pressed={pinned}
          icon={<Pin />}
          onClick={() => pin.run()}
        />
      )}
    </div>
  );
}
