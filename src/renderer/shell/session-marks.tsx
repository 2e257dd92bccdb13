import { atom, useAtomValue } from "jotai";
import { useMemo, useState } from "react";
import { relativeTime } from "../lib/relative-time";
import { sessionListAtoms, type SessionType } from "../state";
import { sessionKinds } from "./session-kinds";
import { StatusMark, useTabStatus } from "./tabs/bar/status-mark";
import { WorkspaceName } from "./workspace-name";

/**
 * What tells sessions apart wherever people choose among them: of which kind one is, where it works, whether it waits for
 * them, and when it last changed.
 */
export function SessionMarks({ type, sessionId }: { type: SessionType; sessionId: string }) {
  const [now] = useState(() => Date.now());
  const status = useTabStatus(type, sessionId);
  const changedAt = useAtomValue(
    useMemo(
      () => atom((get) => get(sessionListAtoms[type]).find(({ id }) => id === sessionId)?.updatedAt),
      [type, sessionId],
    ),
  );
  return (
    <>
      <span className="sr-only">{sessionKinds[type].modeName}</span>
      <WorkspaceName sessionId={sessionId} />
      <StatusMark type={type} status={status} />
      {changedAt !== undefined && (
        <time className="shrink-0 text-caption text-muted-foreground tabular-nums">{relativeTime(changedAt, now)}</time>
      )}
    </>
  );
}
