/*
 * Lists the exploration branches of one session, the last updated first, and opens the chosen one
 * beside that session. The list is derived from the shared sessions atom on each render, so it
 * holds no state of its own.
 */
import { useAtomValue, useStore } from "jotai";
import { Compass } from "lucide-react";
import { notePlace } from "../../../lib/hands";
import { openBeside } from "../../../state";
import { agentSessionsAtom } from "../../../state/agents";
import { Button } from "../../../ui/button";
import { Menu, MenuItem } from "../../../ui/menu";
import { BRANCH_TITLE } from "./exploration";

/** The exploration branches that have set out from a session. */
export function ExplorationBranchesMenu({ sessionId }: { sessionId: string }) {
  const store = useStore();
  // `filter` makes a new array, so sorting in place leaves the atom's own array as it was. Records
  // without a source message are passed over, as the branch header draws nothing for them either.
  const branches = useAtomValue(agentSessionsAtom)
    .filter((one) => one.explorationParentSessionId === sessionId && one.explorationSourceMessageId)
    .sort((one, other) => other.updatedAt - one.updatedAt);
  const { length } = branches;
  if (length === 0) return null;

  return (
    <Menu
      align="end"
      trigger={
        <Button kind="quiet" size="small" icon={<Compass />} aria-label={`打开 ${length} 个探索分支`}>
          {length > 1 ? `探索 ${length}` : "探索"}
        </Button>
      }
    >
      {branches.map(({ id, title }) => (
        <MenuItem
          key={id}
          icon={<Compass />}
          onSelect={() =>
            void openBeside(store, sessionId, { sessionId: id, title: title || BRANCH_TITLE }, notePlace())
          }
        >
          {title || BRANCH_TITLE}
        </MenuItem>
      ))}
    </Menu>
  );
}
