import { atom, useAtomValue } from "jotai";
import { CircleAlert, CircleX } from "lucide-react";
import { useMemo } from "react";
import { chatStateOf, chatStates } from "../../../conversation/chat";
import { tabsAtom, type SessionType } from "../../../state";
import { agentStateOf, hasWaitingChildAtomOf, type SessionStatus } from "../../../state/agents";

const neverAtom = atom(false);
const idleAtom = atom<SessionStatus>("idle");

/** Whether a session is at work, waits for the person, or has ended unseen. A tab that shows none is idle. */
export function useSessionStatus(type: string, id: string): SessionStatus {
  const hasTab = useAtomValue(
    useMemo(() => atom((get) => get(tabsAtom).some(({ sessionId }) => sessionId === id)), [id]),
  );
  // A row that only scrolls by gets no state. A reply goes on after its tab was closed.
  const chat = type !== "chat" ? undefined : hasTab ? chatStateOf(id) : chatStates.get(id);
  const isReplying = useAtomValue(chat?.isReplying ?? neverAtom);
  const status = useAtomValue(type === "agent" ? agentStateOf(id).status : idleAtom);
  return isReplying ? "running" : status;
}

/** A parent waits with its helpers: their rows may be out of sight, and they have no tabs. */
export function useTabStatus(type: string, id: string): SessionStatus {
  const own = useSessionStatus(type, id);
  const hasWaitingChild = useAtomValue(useMemo(() => hasWaitingChildAtomOf(id), [id]));
  return type === "agent" && hasWaitingChild ? "blocked" : own;
}

/** Each status has a shape of its own, for who cannot tell the colours apart or has switched motion off. */
export function StatusMark({ type, status }: { type: SessionType; status: SessionStatus }) {
  if (status === "idle") return null;
  const labels = {
    running: type === "chat" ? "正在回复" : "正在运行",
    blocked: "等待你处理",
    completed: "未读",
    failed: "未读，运行中断了",
  };
  return (
    <span role="img" aria-label={labels[status]} className="grid size-3.5 shrink-0 place-items-center">
      {status === "blocked" && <CircleAlert className="size-3.5 text-warning" />}
      {status === "failed" && <CircleX className="size-3.5 text-danger" />}
      {status === "completed" && <span className="size-2 rounded-full bg-success" />}
      {status === "running" && (
        <span className="topbar-tab-running-dot size-2 animate-pulse rounded-full border-2 border-primary" />
      )}
    </span>
  );
}
