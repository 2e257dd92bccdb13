/*
 * Lists the child sessions still at work for a session, as chips that open or stop them. The strip
 * picks, ranks and cuts the list, while a chip follows the live state of its own session. Both
 * ways of stopping, one child or all, go through `stopAgentRun`, which ignores a session whose
 * stop is already under way. With no child at work the strip takes no room.
 */
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtomValue, useStore } from "jotai";
import { CircleAlert, CircleStop, Clock, LoaderCircle } from "lucide-react";
import { memo, useMemo, useState } from "react";
import { useOpenSession } from "../../../state";
import { agentStateOf, childrenAtomOf, isAtWork, workingSessionsAtom, type SessionStatus } from "../../../state/agents";
import { useElapsedSeconds } from "../../../timeline";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { formatTaskDuration } from "../processes/task-figures";
import { chip, chipBody, figure, Strip } from "../processes/strip";
import { stopAgentRun } from "../sending/stop-run";

/** More than these would take the room of the conversation, unless the person wants to see them. */
const MOST_SHOWN = 4;
/**
 * Lower comes first. A status not named here ranks 2, behind these two.
 */
const ranks: Partial<Record<SessionStatus, number>> = { blocked: 0, running: 1 };

/** Above the composer: who still works for the session, and who waits for an answer. */
export function WorkerStrip({ sessionId }: { sessionId: string }) {
  const store = useStore();
  // The memo keeps the same atom between renders of one session. The filter drops children that
  // have finished, so the counts below refer to those at work.
  const children = useAtomValue(useMemo(() => childrenAtomOf(sessionId), [sessionId])).filter(isAtWork);
  const statuses = useAtomValue(workingSessionsAtom);
  const [showsAll, setShowsAll] = useState(false);
  // Must stay below the hooks, which React needs to run in the same order on every render.
  if (children.length === 0) return null;
  // A session missing from the map is taken as idle and so ranks 2.
  const rankOf = ({ id }: AgentSessionRecord) => ranks[statuses.get(id) ?? "idle"] ?? 2;
  // Within a rank the oldest stands first, which keeps chips from swapping places while nothing
  // changes. An end of `undefined` keeps the whole list. With six children four are shown, and the
  // button offers the other two.
  const shown = children
    .toSorted((one, other) => rankOf(one) - rankOf(other) || one.createdAt - other.createdAt)
    .slice(0, showsAll ? undefined : MOST_SHOWN);
  // Stopping all goes through `children`, not `shown`, so it reaches the ones folded away too.
  return (
    <div className="chat-column max-h-[24vh] shrink-0 overflow-y-auto pt-1 pb-2 text-control">
      <Strip
        label="子会话"
        action={
          children.length > 1 && (
            <Button
              kind="quiet"
              size="small"
              onClick={() => children.forEach(({ id }) => void stopAgentRun(store, id))}
            >
              全部停止
            </Button>
          )
        }
      >
        {shown.map(({ id, title }) => (
          <WorkerChip key={id} id={id} title={title} />
        ))}
        {children.length > MOST_SHOWN && (
          <li key="others">
            <Button kind="quiet" size="small" aria-expanded={showsAll} onClick={() => setShowsAll(!showsAll)}>
              {showsAll ? "收起" : `还有 ${children.length - MOST_SHOWN} 个`}
            </Button>
          </li>
        )}
      </Strip>
    </div>
  );
}

/**
 * Its props are two strings, so the memo spares a chip the redraw when the strip renders again for
 * a change in another session.
 */
const WorkerChip = memo(function WorkerChip({ id, title }: { id: string; title: string }) {
  const store = useStore();
  const openSession = useOpenSession();
  const state = agentStateOf(id);
  // Asking wins over running in both icon and text.
  const isAsking = useAtomValue(state.status) === "blocked";
  const { running, startedAt, stopping } = useAtomValue(state.stream);
  // The clock is off while the session waits for an answer, when no duration is shown.
  const seconds = useElapsedSeconds(running && !isAsking, startedAt);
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
        ) : !running ? (
          <Clock aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
        ) : (
          <LoaderCircle aria-hidden className="size-3.5 shrink-0 text-primary motion-safe:animate-spin" />
        )}
        <span className="max-w-56 truncate">{title}</span>
        <span className={figure}>{isAsking ? "等待你的答复" : running ? formatTaskDuration(seconds) : "等待开始"}</span>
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
});
