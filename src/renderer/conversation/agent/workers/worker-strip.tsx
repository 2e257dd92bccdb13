import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtomValue, useStore } from "jotai";
import { CircleAlert, CircleStop, LoaderCircle } from "lucide-react";
import { useMemo } from "react";
import { useOpenSession } from "../../../state";
import { agentStateOf, childrenAtomOf, isAtWork } from "../../../state/agents";
import { useElapsedSeconds } from "../../../timeline";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { formatTaskDuration } from "../processes/task-figures";
import { chip, chipBody, figure, Strip } from "../processes/strip";
import { stopAgentRun } from "../sending/stop-run";

/** Above the composer: who still works for the session, and who waits for an answer. */
export function WorkerStrip({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const children = useAtomValue(useMemo(() => childrenAtomOf(sessionId), [sessionId]));
  const working = children.filter(isAtWork).sort((one, other) => one.createdAt - other.createdAt);
  if (working.length === 0) return null;
  return (
    <div className="chat-column max-h-[24vh] shrink-0 overflow-y-auto pt-1 pb-2 text-control">
      <Strip label="协作子会话">
        {working.map((session) => (
          <WorkerChip key={session.id} session={session} />
        ))}
        {working.length > 1 && (
          <li key="all">
            <Button kind="quiet" size="small" onClick={() => working.forEach(({ id }) => void stopAgentRun(store, id))}>
              全部停止
            </Button>
          </li>
        )}
      </Strip>
    </div>
  );
}

function WorkerChip({ session: { id, title } }: { session: AgentSessionRecord }) {
  const store = useStore();
  const openSession = useOpenSession();
  const state = agentStateOf(id);
  const isAsking = useAtomValue(state.status) === "blocked";
  const { startedAt, stopping } = useAtomValue(state.stream);
  const seconds = useElapsedSeconds(!isAsking, startedAt);
  return (
    <li className={chip}>
      <button
        type="button"
        title={`查看「${title}」`}
        onClick={() => void openSession("agent", id, title)}
        className={chipBody}
      >
        {isAsking ? (
          <CircleAlert aria-hidden className="size-3.5 shrink-0 text-warning" />
        ) : (
          <LoaderCircle aria-hidden className="size-3.5 shrink-0 text-primary motion-safe:animate-spin" />
        )}
        <span className="max-w-56 truncate">{title}</span>
        <span className={figure}>
          {isAsking ? "等待你的答复" : startedAt !== undefined && formatTaskDuration(seconds)}
        </span>
      </button>
      <IconButton
        size="small"
        label={`停止「${title}」`}
        tooltip="停止这个子会话"
        icon={<CircleStop />}
        isBusy={stopping}
        onClick={() => void stopAgentRun(store, id)}
      />
    </li>
  );
}
