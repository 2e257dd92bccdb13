import { useAtomValue, useSetAtom } from "jotai";
import { activeMainViewAtom } from "../../state";
import { agentWorkspacesAtom, chosenWorkspaceIdAtom, currentWorkspaceIdAtom } from "../../state/agents";
import { AgentWorkspaceSwitcher, FullScreenFrame, FullScreenHeader } from "../frame";

/** What the agents of a workspace can do. */
export function AgentSkillsView() {
  const workspaces = useAtomValue(agentWorkspacesAtom).filter(({ archived }) => !archived);
  const currentId = useAtomValue(currentWorkspaceIdAtom);
  const chooseWorkspace = useSetAtom(chosenWorkspaceIdAtom);
  const show = useSetAtom(activeMainViewAtom);
  return (
    <FullScreenFrame region="agent-skills">
      <FullScreenHeader
        title="Agent 技能"
        back={{ label: "返回当前 Agent 会话", onClick: () => show("conversations") }}
        actions={
          <AgentWorkspaceSwitcher
            workspaces={workspaces}
            currentWorkspaceId={currentId}
            workspaceName={workspaces.find(({ id }) => id === currentId)?.name ?? "未选择工作区"}
            onSelect={chooseWorkspace}
          />
        }
      />
    </FullScreenFrame>
  );
}
