/*
 * Draws the name of a session's workspace as a small label, and nothing when the session or its
 * workspace is not found.
 */
import { atom, useAtomValue } from "jotai";
import { useMemo } from "react";
import { agentSessionsByIdAtom, agentWorkspacesAtom } from "../state/agents";

/** Says in which workspace an agent session works, unless that is the default one. */
export function WorkspaceName({
  sessionId,
  className = "ml-auto max-w-1/3 shrink-0",
}: {
  sessionId: string;
  className?: string;
}) {
  // The atom has to stay the same between renders, or each render would subscribe to a new one. It
  // yields only the name, so other changes to sessions do not draw this again.
  const name = useAtomValue(
    useMemo(
      () =>
        atom((get) => {
          const workspaceId = get(agentSessionsByIdAtom).get(sessionId)?.workspaceId;
          return get(agentWorkspacesAtom).find(({ id, slug }) => id === workspaceId && slug !== "default")?.name;
        }),
      [sessionId],
    ),
  );
  return name && <span className={`truncate text-caption font-normal text-muted-foreground ${className}`}>{name}</span>;
}
