/*
 * Puts together the full-screen page on which Skills, presets and MCP servers are looked after,
 * either for the current workspace or for all of them. The scope picked in the header decides
 * which of two components is mounted. Both read their three kinds of data up front and hand them
 * to `CapabilityDomains`, which calls the `render` of the open tab with the search text. The data
 * thus lives above the tabs, and the panels get it as props.
 */
import type { AgentWorkspace } from "@riziro/shared/messages";
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { Blocks, BriefcaseBusiness, Plug } from "lucide-react";
import { useCallback, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { activeMainViewAtom, leaveEditsAtom } from "../../state";
import { usedWorkspacesAtom, chosenWorkspaceIdAtom, currentWorkspaceIdAtom } from "../../state/agents";
import { EmptyState } from "../../ui/empty-state";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { AgentWorkspaceSwitcher, FullScreenFrame, FullScreenHeader } from "../frame";
import { GlobalMcpServers, useGlobalMcpServers, useWorkspaceMcpServers, WorkspaceMcpServers } from "../mcp-servers";
import { PresetsManager, usePresets } from "../presets";
import { useCapabilityData } from "../sharing";
import { CapabilityDomains } from "./capability-domains";
import { GlobalSkills } from "./global-skills";
import { WorkspaceSkills } from "./workspace-skills";

type Scope = "workspace" | "global";

/** What the agents of a workspace can do, and what all workspaces share. */
export function AgentSkillsView() {
  // The store is used to write the chosen workspace from inside the callback given to `leave`.
  const store = useStore();
  const workspaces = useAtomValue(usedWorkspacesAtom);
  const currentId = useAtomValue(currentWorkspaceIdAtom);
  // Undefined when the current id is not among the used workspaces. The header then says that none
  // is chosen, and the body shows the empty state.
  const workspace = workspaces.find(({ id }) => id === currentId);
  const show = useSetAtom(activeMainViewAtom);
  const leave = useSetAtom(leaveEditsAtom);
  // Kept in the component, so the page opens on the workspace scope whenever it is mounted anew.
  const [scope, setScope] = useState<Scope>("workspace");

  // Another workspace is not set at once: the change is handed to `leaveEditsAtom` as a callback,
  // so that unsaved edits can be dealt with first. The slug as key mounts `WorkspaceCapabilities`
  // afresh for another workspace, so no search text or other local state is carried over from the
  // one before.
  return (
    <FullScreenFrame region="agent-skills" label="Agent 技能">
      <FullScreenHeader
        title="Agent 技能"
        subtitle="教 Agent 怎么做事，给它称手的工具"
        back={{ label: "返回当前 Agent 会话", onClick: () => show("conversations") }}
        tourId="agent-skills-header"
        actions={
          <>
            <SegmentedChoice<Scope>
              aria-label="范围"
              value={scope}
              onChange={setScope}
              options={[
                { value: "workspace", label: "当前工作区" },
                { value: "global", label: "全局" },
              ]}
            />
            {scope === "workspace" && (
              <AgentWorkspaceSwitcher
                workspaces={workspaces}
                currentWorkspaceId={currentId}
                workspaceName={workspace?.name ?? "未选择工作区"}
                onSelect={(id) => leave(() => store.set(chosenWorkspaceIdAtom, id))}
              />
            )}
          </>
        }
      />
      {scope === "global" ? (
        <GlobalCapabilities workspaces={workspaces} />
      ) : workspace ? (
        <WorkspaceCapabilities key={workspace.slug} workspace={workspace} />
      ) : (
        <EmptyState title="未选择工作区" description="先在 Agent 模式下选择或创建一个工作区。" />
      )}
    </FullScreenFrame>
  );
}

function WorkspaceCapabilities({ workspace }: { workspace: AgentWorkspace }) {
  const { slug } = workspace;
  // `useCapabilityData` needs the same function from render to render. This one changes with the
  // slug alone; an arrow function written straight into the call would be a new one at each
  // render.
  const load = useCallback(() => desktopAPI.getWorkspaceSkills(slug), [slug]);
  const skills = useCapabilityData("Agent 技能", load);
  // Servers and presets are read here and not in their panels, because the tabs show a count for
  // all three kinds while one panel is mounted.
  const servers = useWorkspaceMcpServers(slug);
  const presets = usePresets(slug);
  return (
    <CapabilityDomains
      label="Agent 技能领域"
      domains={[
        {
          value: "skills",
          label: "Skills",
          icon: <Blocks />,
          count: skills.value?.length,
          searchLabel: "搜索 Skill",
          // The whole result of the hook is passed on, not just its value, so the panel can also
          // show a failure or read again.
          render: (search) => <WorkspaceSkills workspace={workspace} skills={skills} search={search} />,
        },
        {
          value: "presets",
          label: "预设",
          icon: <BriefcaseBusiness />,
          count: presets.value?.presets.length,
          searchLabel: "搜索预设",
          render: (search) => <PresetsManager workspaceSlug={slug} data={presets} search={search} />,
        },
        {
          value: "mcp",
          label: "MCP 服务器",
          icon: <Plug />,
          count: servers.count,
          searchLabel: "搜索 MCP 服务器",
          render: (search) => <WorkspaceMcpServers workspace={workspace} servers={servers} search={search} />,
        },
      ]}
    />
  );
}

/**
 * Stands outside the component so that it is one and the same function at each render, as
 * `useCapabilityData` requires. It depends on nothing that could change, so it needs no
 * `useCallback`.
 */
const listGlobalSkills = () => desktopAPI.globalSkill.list();

function GlobalCapabilities({ workspaces }: { workspaces: readonly AgentWorkspace[] }) {
  const skills = useCapabilityData("全局 Skill", listGlobalSkills);
  const servers = useGlobalMcpServers();
  // No slug means the global presets. The same undefined goes to `PresetsManager` below, and the
  // two must agree, or the panel would work on other presets than those it was given.
  const presets = usePresets(undefined);
  return (
    <CapabilityDomains
      label="全局能力领域"
      domains={[
        {
          value: "skills",
          label: "Skills",
          icon: <Blocks />,
          count: skills.value?.length,
          searchLabel: "搜索全局 Skill",
          render: (search) => <GlobalSkills skills={skills} search={search} />,
        },
        {
          value: "presets",
          label: "预设",
          icon: <BriefcaseBusiness />,
          count: presets.value?.presets.length,
          searchLabel: "搜索全局预设",
          render: (search) => <PresetsManager workspaceSlug={undefined} data={presets} search={search} />,
        },
        {
          value: "mcp",
          label: "MCP 服务器",
          icon: <Plug />,
          count: servers.value?.length,
          searchLabel: "搜索全局 MCP",
          // Global servers get the list of workspaces as well, which the other two global panels
          // do without.
          render: (search) => <GlobalMcpServers workspaces={workspaces} servers={servers} search={search} />,
        },
      ]}
    />
  );
}
