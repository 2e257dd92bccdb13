import { useAtomValue, useSetAtom } from "jotai";
import { useState } from "react";
import { activeMainViewAtom, leaveEditsAtom } from "../../state";
import { usedWorkspacesAtom, chosenWorkspaceIdAtom, currentWorkspaceIdAtom } from "../../state/agents";
import { EmptyState } from "../../ui/empty-state";
import {
  AgentWorkspaceSwitcher,
  FullScreenBody,
  FullScreenFrame,
  FullScreenHeader,
  FullScreenSearchBox,
} from "../frame";
import { WorkspaceMemoryPanel } from "./workspace-memory-panel";

/** What agents keep in mind of a workspace, for the person to read and correct. */
export function AgentMemoryView() {
  const workspaces = useAtomValue(usedWorkspacesAtom);
  const currentId = useAtomValue(currentWorkspaceIdAtom);
  const chooseWorkspace = useSetAtom(chosenWorkspaceIdAtom);
  const show = useSetAtom(activeMainViewAtom);
  const leave = useSetAtom(leaveEditsAtom);
  const [search, setSearch] = useState("");
  const current = workspaces.find(({ id }) => id === currentId);
  return (
    <FullScreenFrame region="agent-memory" label="Agent 记忆">
      <FullScreenHeader
        tourId="agent-memory-header"
        title="Agent 记忆"
        subtitle="当前工作区的长期资料：规则、偏好与已验证经验"
        back={{ label: "返回当前 Agent 会话", onClick: () => show("conversations") }}
        actions={
          <>
            <FullScreenSearchBox
              value={search}
              onChange={setSearch}
              placeholder="搜索记忆正文"
              searchId="agent-memory"
            />
            {current && (
              <AgentWorkspaceSwitcher
                workspaces={workspaces}
                currentWorkspaceId={currentId}
                workspaceName={current.name || "未选择工作区"}
                onSelect={(id) =>
                  leave(() => {
                    setSearch("");
                    chooseWorkspace(id);
                  })
                }
              />
            )}
          </>
        }
      />
      <FullScreenBody tourId="agent-memory-panel">
        {current?.slug ? (
          <WorkspaceMemoryPanel key={current.slug} workspaceSlug={current.slug} search={search} />
        ) : (
          <EmptyState title="未选择工作区" description="先在 Agent 模式下选择或创建一个工作区。" />
        )}
      </FullScreenBody>
    </FullScreenFrame>
  );
}
