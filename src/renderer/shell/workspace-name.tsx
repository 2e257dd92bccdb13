import { atom, useAtomValue } from "jotai";
import { useMemo } from "react";
import { agentSessionsByIdAtom, selectableWorkspacesAtom } from "../state/agents";

/** Says in which workspace an agent session works, where there are several to tell apart. */
export function WorkspaceName({ sessionId }: { sessionId: string }) {
  const name = useAtomValue(
    useMemo(
      () =>
        atom((get) => {
          const workspaces = get(selectableWorkspacesAtom);
          const workspaceId = get(agentSessionsByIdAtom).get(sessionId)?.workspaceId;
          return workspaces.length > 1 ? workspaces.find(({ id }) => id === workspaceId)?.name : undefined;
        }),
      [sessionId],
    ),
  );
  return (
    name && <span className="max-w-2/7 shrink-0 truncate text-caption font-normal text-muted-foreground">{name}</span>
  );
}
