import type { AgentSessionRecord, DelegationStatus } from "@riziro/shared/sessions";
import { atom } from "jotai";
import { agentSessionsAtom, agentSessionsByIdAtom } from "./session-list";
import { workingSessionsAtom } from "./session-state";

const noChildren: readonly AgentSessionRecord[] = [];

const childrenByParentAtom = atom((get) => {
  const children = get(agentSessionsAtom).filter(({ sourceDelegationId }) => sourceDelegationId);
  return Map.groupBy(children, ({ sourceSessionId, parentSessionId }) => sourceSessionId ?? parentSessionId);
});

/** The sessions that this one has handed work to, the newest change first. */
export const childrenAtomOf = (sessionId: string) =>
  atom((get) => get(childrenByParentAtom).get(sessionId) ?? noChildren);

/** One of the sessions that this one has handed work to waits for the person. */
export const hasWaitingChildAtomOf = (sessionId: string) =>
  atom((get) =>
    [...get(workingSessionsAtom)].some(([id, status]) => {
      const child = status === "blocked" ? get(agentSessionsByIdAtom).get(id) : undefined;
      return child?.sourceDelegationId && child.parentSessionId === sessionId;
    }),
  );

export const isAtWork = ({ delegationStatus }: Pick<AgentSessionRecord, "delegationStatus">): boolean =>
  delegationStatus === "running";

export const delegationLabels: Record<DelegationStatus, string> = {
  running: "运行中",
  completed: "已完成",
  failed: "失败",
  cancelled: "已取消",
  interrupted: "已中断",
};
