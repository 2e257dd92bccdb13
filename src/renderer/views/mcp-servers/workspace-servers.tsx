import type { AgentWorkspace, McpConnectionStatus, WorkspaceGlobalMcpItem } from "@riziro/shared/messages";
import { useSetAtom } from "jotai";
import { Plug, Plus } from "lucide-react";
import { useState } from "react";
import { reviewedProjectIdAtom } from "../../state/agents";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { EmptyState } from "../../ui/empty-state";
import { FoundNothing } from "../../ui/found-nothing";
import { Notice } from "../../ui/notice";
import { StatusNotice } from "../../ui/status-notice";
import { SectionActions } from "../sharing";
import { McpServerCard } from "./server-card";
import type { StoredServer } from "./server-form";
import { splitMcpServers } from "./server-list";
import { McpServerSheet } from "./server-sheet";
import { useServerChanges } from "./use-server-changes";
import type { useWorkspaceMcpServers } from "./use-workspace-servers";

interface WorkspaceMcpServersProps {
  workspace: AgentWorkspace;
  servers: ReturnType<typeof useWorkspaceMcpServers>;
  search: string;
}

/** The servers that bring the agents of one workspace their tools. */
export function WorkspaceMcpServers({ workspace, search, ...props }: WorkspaceMcpServersProps) {
  const { value: servers, failure, reload } = props.servers;
  const review = useSetAtom(reviewedProjectIdAtom);
  const [sheet, setSheet] = useState<{ isOpen: boolean; server?: StoredServer }>({ isOpen: false });
  // The server stays while its question fades, so that the words do not change.
  const [question, setQuestion] = useState<{ isOpen: boolean; server?: StoredServer }>({ isOpen: false });
  const closeQuestion = () => setQuestion((asked) => ({ ...asked, isOpen: false }));
  const closeSheet = () => setSheet((shown) => ({ ...shown, isOpen: false }));
  const changes = useServerChanges(workspace.slug, closeQuestion);
  const add = () => setSheet({ isOpen: true });

  const { config, globalItems = [], statuses = [] } = servers ?? {};
  const { local, global, empty } = splitMcpServers(config?.servers ?? {}, globalItems, search);
  const waiting = config?.awaitingApproval ?? [];
  const addButton = (
    <Button kind="primary" icon={<Plus />} onClick={add}>
      添加服务器
    </Button>
  );
  return (
    <div className="flex flex-col gap-6">
      <SectionActions>{addButton}</SectionActions>
      {failure && <StatusNotice message={failure} onRetry={reload} />}
      {!servers && !failure && <StatusNotice isLoading message="加载中..." />}
      {waiting.length > 0 && (
        <Notice
          tone="warning"
          title={`${waiting.length} 个服务器还没有得到你的允许`}
          actions={<Button onClick={() => review(workspace.id)}>查看并确认</Button>}
        >
          它们写在项目的配置里，可能来自别人。在你允许之前，Riziro 不会连接它们。
        </Notice>
      )}
      {servers && empty === "unconfigured" && (
        <EmptyState
          icon={<Plug />}
          title="此工作区还没有 MCP 服务器"
          description="点击右上角「添加服务器」开始，或在 Agent 模式下让 Riziro 帮你查找并配置。"
          action={<Button onClick={add}>添加服务器</Button>}
        />
      )}
      {servers && empty === "unmatched" && (
        <EmptyState title={<FoundNothing>没有匹配的 MCP 服务器</FoundNothing>} description="试试更换搜索关键词。" />
      )}
      {local.length > 0 && (
        <div className="grid grid-cols-[repeat(auto-fill,minmax(min(100%,296px),1fr))] gap-3">
          {local.map(([name, entry]) => (
            <McpServerCard
              key={name}
              name={name}
              entry={entry}
              status={statuses.find(({ serverName }) => serverName === name)}
              awaitsApproval={waiting.includes(name)}
              isToggling={changes.isToggling(name)}
              onOpen={() => setSheet({ isOpen: true, server: { name, entry } })}
              onToggle={(enabled) => changes.toggle({ name, entry }, enabled)}
              onRequestDelete={() => setQuestion({ isOpen: true, server: { name, entry } })}
            />
          ))}
        </div>
      )}
      <GlobalMcpInWorkspaceList items={global} statuses={statuses} />
      <McpServerSheet
        isOpen={sheet.isOpen}
        server={sheet.server}
        workspaceSlug={workspace.slug}
        onSave={async (...change) => {
          await changes.save(...change);
          closeSheet();
        }}
        onTried={reload}
        onClose={closeSheet}
      />
      <Confirmation
        isOpen={question.isOpen}
        title={`删除 MCP 服务器「${question.server?.name}」？`}
        description="这个工作区的 Agent 将不再有它的工具。它的配置和保存的密钥会一起删除，无法撤销。"
        confirmLabel="删除"
        tone="danger"
        isBusy={changes.isDeleting}
        onConfirm={() => question.server && changes.remove(question.server)}
        onCancel={closeQuestion}
      />
    </div>
  );
}

interface GlobalMcpInWorkspaceListProps {
  items: readonly WorkspaceGlobalMcpItem[];
  statuses: readonly McpConnectionStatus[];
}

function GlobalMcpInWorkspaceList({ items, statuses }: GlobalMcpInWorkspaceListProps) {
  if (items.length === 0) return null;
  return (
    <section aria-label="来自全局配置" className="text-control">
      <h2 className="mb-1.5 font-medium">来自全局配置</h2>
      <ul className="flex flex-col gap-1 text-muted-foreground">
        {items.map(({ name, enabled, shadowed }) => (
          <li key={name} className="wrap-anywhere">
            {name} · {shadowed ? "已被同名工作区配置遮蔽" : enabled ? "已启用" : "已关闭"}
            {enabled && !shadowed && <GlobalMcpState status={statuses.find(({ serverName }) => serverName === name)} />}
          </li>
        ))}
      </ul>
    </section>
  );
}

/** Nothing as long as no agent has needed it. */
function GlobalMcpState({ status }: { status: McpConnectionStatus | undefined }) {
  if (status?.state === "connected") return ` · 运行中 · ${status.toolCount} 个工具`;
  if (status?.state !== "failed") return null;
  return <span className="text-danger"> · 连接失败：{status.message}</span>;
}
