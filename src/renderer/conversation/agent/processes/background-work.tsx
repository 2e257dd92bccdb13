/*
 * Lists a session's background processes in two strips, split by `isService`, and opens what their
 * chips ask for. The list comes from the host and is loaded again when the host reports a change
 * for this session. Output is opened through a shared atom, stopping through local state.
 */
import type { SessionProcess } from "@riziro/shared/messages";
import { useAtom, useAtomValue, useStore } from "jotai";
import { useEffect, useState } from "react";
import { aloud } from "../../../lib/aloud";
import { desktopAPI } from "../../../lib/desktop-api";
import { followHost } from "../../../lib/follow-host";
import { isOnRemoteCoreAtom, openSessionBrowserTab } from "../../../state";
import { shownTaskOutputAtom } from "../../../state/agents";
import { BackgroundTaskBar, ServiceRail } from "./process-strips";
import { StopConfirmation } from "./stop-confirmation";
import { TaskOutputDialog } from "./task-output-dialog";

/** Above the composer: what the session's agent has left running, to be read and stopped. */
export function BackgroundWork({ sessionId }: { sessionId: string }) {
  const processes = useSessionProcesses(sessionId);
  // The atom can name a task of another session, so the dialog below is shown only if the session
  // matches.
  const [shown, setShown] = useAtom(shownTaskOutputAtom);
  // Holds the process itself, not a place in the list, so the confirmation keeps its subject when
  // the list changes.
  const [stopping, setStopping] = useState<SessionProcess>();
  const store = useStore();
  const isFarAway = useAtomValue(isOnRemoteCoreAtom);
  const openPort = (port: number) =>
    void aloud("没能打开浏览器", openSessionBrowserTab(store, sessionId, { url: `http://localhost:${port}/` }));
  const actions = {
    onOpenPort: isFarAway ? undefined : openPort,
    onStop: setStopping,
    // A process without a task has no output to read, and sets null, which closes an open dialog.
    onOutput: ({ task }: SessionProcess) => setShown(task ? { sessionId, taskId: task.id, title: task.intent } : null),
  };
  return (
    <>
      {processes.length > 0 && (
        <div className="chat-column flex max-h-[24vh] shrink-0 flex-col gap-1 overflow-y-auto pt-1 pb-2 text-control">
          <BackgroundTaskBar processes={processes.filter(({ isService }) => !isService)} {...actions} />
          <ServiceRail processes={processes.filter(({ isService }) => isService)} {...actions} />
        </div>
      )}
      {shown?.sessionId === sessionId && (
        <TaskOutputDialog key={shown.taskId} {...shown} onClose={() => setShown(null)} />
      )}
      {stopping && <StopConfirmation sessionId={sessionId} process={stopping} onClose={() => setStopping(undefined)} />}
    </>
  );
}

function useSessionProcesses(sessionId: string): SessionProcess[] {
  // The processes are kept together with the session they were loaded for, so that one can be
  // checked against the other.
  const [known, setKnown] = useState({ sessionId, processes: [] as SessionProcess[] });
  useEffect(
    () =>
      followHost({
        name: "后台任务",
        isOfSession: true,
        load: () => desktopAPI.listSessionProcesses({ sessionId }),
        // Changes of other sessions are reported here too, and must not cause a reload.
        subscribe: (_, reload) =>
          desktopAPI.onRuntimeProcessesChanged((change) => change.sessionId === sessionId && reload()),
        take: (processes) => setKnown({ sessionId, processes }),
      }),
    [sessionId],
  );
  // After a switch of session the state still holds the former one's list until the new one
  // arrives; an empty list is shown meanwhile.
  return known.sessionId === sessionId ? known.processes : [];
}
