/** Which servers a workspace has: its own, and of the person's global ones those that are meant for it. */
import type { WorkspaceStorage } from "@riziro/storage/workspaces";
import { HIDDEN_MCP_SERVER } from "@riziro/shared/mcp-servers";
import type {
  AgentWorkspace,
  GlobalMcpDefinition,
  McpServerEntry,
  McpTestResult,
  ProjectClaim,
  ShownGlobalMcp,
  ShownMcpConfig,
  ShownMcpEntry,
  WorkspaceGlobalMcpItem,
} from "@riziro/shared/messages";
import type { Sessions } from "../../workplace/sessions";
import { openGlobalDefinitions } from "./config/global-definitions";
import { applyEntryChanges, filledIn, shownEntry } from "./config/page-changes";
import { createWorkspaceConfigs, type ServerMap } from "./config/workspace-config";
import type { McpConnections, ServerInUse } from "./connections";
import { claimOfServer } from "./project-approval";

export interface SettingsPorts {
  globalDefinitionsPath: string;
  /** Where the person's global servers run, and one that is tested for no workspace. */
  homeDir: string;
  sessions: Pick<Sessions, "listWorkspaces" | "approvals">;
  storageOf(workspace: AgentWorkspace): WorkspaceStorage;
  /** Tells the windows that a workspace has other servers now. */
  capabilitiesChanged(): void;
}

export interface ListedServer {
  name: string;
  entry: McpServerEntry;
  /** The server is switched on, and a project's own one has been allowed. */
  isUsable: boolean;
}

export type McpSettings = ReturnType<typeof createMcpSettings>;

export function createMcpSettings(ports: SettingsPorts, connections: Pick<McpConnections, "reconcile">) {
  const { listWorkspaces, approvals } = ports.sessions;
  const configs = createWorkspaceConfigs((slug) => ports.storageOf(workspaceBySlug(slug)));
  const definitions = openGlobalDefinitions(ports.globalDefinitionsPath);

  function workspaceBySlug(slug: string): AgentWorkspace {
    const workspace = listWorkspaces().find((one) => one.slug === slug);
    if (!workspace) throw new Error(`Agent 工作区不存在: ${slug}`);
    return workspace;
  }

  const claimIn = (workspace: AgentWorkspace, name: string, entry: McpServerEntry) =>
    claimOfServer(name, entry, ports.storageOf(workspace).rootPath);
  const isApproved = (workspace: AgentWorkspace, name: string, entry: McpServerEntry) =>
    // What a claim names is read from the disk, and only a project's servers need one.
    !workspace.rootPath || approvals.isApproved(workspace, claimIn(workspace, name, entry));

  /** A damaged file must not keep the person from seeing the rest of what a project asks for. */
  approvals.addSource((workspace) => {
    try {
      const { [HIDDEN_MCP_SERVER]: _, ...servers } = configs.read(workspace.slug);
      const wanted = Object.entries(servers).filter(([, { enabled }]) => enabled);
      return wanted.map(([name, entry]) => claimIn(workspace, name, entry));
    } catch (error) {
      console.warn(`[Agent 工作区] 无法读取 MCP 配置: ${workspace.name}`, error);
      return [];
    }
  });
  approvals.onDecided(() => reconcileAll());

  /** A fault in the global file costs a workspace none of its own servers. */
  function globalFor({ id }: AgentWorkspace): GlobalMcpDefinition[] {
    try {
      return definitions.read().filter(({ workspaceIds }) => workspaceIds.includes(id));
    } catch (error) {
      console.warn("[Agent 工作区] 无法读取全局 MCP 配置:", error);
      return [];
    }
  }

  /** Of two with the same name the workspace's own one counts, also when it is switched off. */
  function listFor(workspace: AgentWorkspace, own = configs.read(workspace.slug)): ListedServer[] {
    const ofPerson = Object.fromEntries(globalFor(workspace).map(({ name, entry }) => [name, entry]));
    const { [HIDDEN_MCP_SERVER]: _, ...servers } = { ...ofPerson, ...own };
    return Object.entries(servers).map(([name, entry]) => ({
      name,
      entry,
      isUsable: entry.enabled && (!own[name] || isApproved(workspace, name, entry)),
    }));
  }

  /** What agents may use now. What is no longer among it ends when nobody uses it. */
  function reconcile(workspace: AgentWorkspace): ServerInUse[] {
    const own = configs.read(workspace.slug);
    const { rootPath } = ports.storageOf(workspace);
    const servers = listFor(workspace, own)
      .filter(({ isUsable }) => isUsable)
      .map(({ name, entry }) => ({
        name,
        entry,
        workspaceSlug: workspace.slug,
        // The person's global ones get their keys, and no project is to say what runs in their name.
        cwd: own[name] ? rootPath : ports.homeDir,
        mayStart: () => !own[name] || isApproved(workspace, name, entry),
      }));
    connections.reconcile(workspace.slug, servers);
    return servers;
  }

  function reconcileAll(): void {
    for (const workspace of listWorkspaces()) {
      try {
        reconcile(workspace);
      } catch (error) {
        console.warn(`[Agent 工作区] 无法读取 MCP 配置: ${workspace.name}`, error);
      }
    }
  }

  /**
   * What the person enters here themselves needs no further approval, unless it grew from what a pull has brought since
   * they looked. What they replace or delete would, once more.
   */
  function approveOwnChanges(workspace: AgentWorkspace, before: ServerMap, after: ServerMap, seen?: ShownMcpConfig) {
    const claims = (servers: ServerMap) =>
      Object.entries(servers).map(([name, entry]) => claimIn(workspace, name, entry));
    const [former, own] = [claims(before), claims(after)];
    const isIn = (list: typeof own) => (claim: ProjectClaim) => list.some(({ value }) => value === claim.value);
    const isKnown = (name: string) => {
      const [entry, shown] = [before[name], seen?.servers[name]];
      if (!entry || !shown || isApproved(workspace, name, entry)) return true;
      return isIn(former)(claimIn(workspace, name, filledIn(shown, entry)));
    };
    const known = Object.entries(after).filter(([name]) => isKnown(name));
    for (const claim of claims(Object.fromEntries(known)))
      if (!isIn(former)(claim)) approvals.approve(workspace, claim);
    for (const claim of former) if (!isIn(own)(claim)) approvals.withdraw(workspace, claim);
  }

  /** What is stored under this name, when it is the server that is given. */
  function storedAs(slug: string, name: string, given: McpServerEntry): McpServerEntry | undefined {
    const workspace = workspaceBySlug(slug);
    const stored = configs.read(slug)[name];
    const isSame = stored && claimIn(workspace, name, stored).value === claimIn(workspace, name, given).value;
    return isSame ? stored : undefined;
  }

  return {
    workspaceBySlug,
    listFor,
    reconcile,

    show(slug: string): ShownMcpConfig {
      const workspace = workspaceBySlug(slug);
      const waiting = Object.entries(configs.read(slug)).filter(
        ([name, entry]) => entry.enabled && !isApproved(workspace, name, entry),
      );
      return { ...configs.show(slug), awaitingApproval: waiting.map(([name]) => name) };
    },
    save(slug: string, config: ShownMcpConfig, seen?: ShownMcpConfig): void {
      const workspace = workspaceBySlug(slug);
      const before = configs.read(slug);
      configs.save(slug, config, seen);
      approveOwnChanges(workspace, before, configs.read(slug), seen);
      reconcile(workspace);
    },

    listGlobal(): ShownGlobalMcp[] {
      const existing = new Set(listWorkspaces().map(({ id }) => id));
      return definitions.read().map(({ name, entry, workspaceIds }) => ({
        name,
        entry: shownEntry(entry),
        workspaceIds: workspaceIds.filter((id) => existing.has(id)),
      }));
    },
    listGlobalFor(slug: string): WorkspaceGlobalMcpItem[] {
      const own = configs.read(slug);
      return globalFor(workspaceBySlug(slug)).map(({ name, entry }) => ({
        name,
        enabled: entry.enabled,
        shadowed: name in own,
      }));
    },
    saveGlobal(definition: ShownGlobalMcp, mode: "create" | "update", seen?: ShownGlobalMcp): void {
      const existing = new Set(listWorkspaces().map(({ id }) => id));
      const ids: unknown = definition?.workspaceIds;
      if (!Array.isArray(ids) || !ids.every((id) => existing.has(id as string))) {
        throw new Error("请选择仍然存在的工作区");
      }
      const stored = definitions.read().find(({ name }) => name === definition.name);
      const { entry } = definition;
      const merged = seen && stored && applyEntryChanges(stored.entry, seen.entry, entry);
      definitions.save({ ...definition, entry: merged ?? filledIn(entry, stored?.entry) }, mode);
      globalChanged();
    },
    removeGlobal(name: string): void {
      definitions.remove(name);
      globalChanged();
    },

    async merge(
      slug: string,
      packed: Parameters<typeof configs.merge>[1],
      options: Parameters<typeof configs.merge>[2],
    ): Promise<string[]> {
      const names = await configs.merge(slug, packed, options);
      if (names.length > 0) reconcile(workspaceBySlug(slug));
      return names;
    },
    mergeGlobal(packed: unknown, options: Parameters<typeof definitions.merge>[1]): boolean {
      const isNew = definitions.merge(packed, options);
      if (isNew) globalChanged();
      return isNew;
    },

    /** With the values that the page does not know, of the server that it edits. */
    entryToTest(name: string, entry: ShownMcpEntry, slug: string | undefined): McpServerEntry {
      const stored = slug ? configs.read(slug)[name] : definitions.read().find((one) => one.name === name)?.entry;
      return filledIn(entry, stored);
    },
    /** A test runs the program, or sends it the person's keys. */
    awaitsApproval(slug: string, name: string, given: McpServerEntry): boolean {
      const stored = storedAs(slug, name, given);
      return stored !== undefined && !isApproved(workspaceBySlug(slug), name, stored);
    },
    /** Only of the server as it is stored: a test of what is still being typed says nothing about it. */
    saveTestResult(slug: string, name: string, tested: McpServerEntry, result: McpTestResult): void {
      if (storedAs(slug, name, tested)) configs.saveTestResult(slug, name, { ...result, timestamp: Date.now() });
    },
    rootOf: (slug: string) => ports.storageOf(workspaceBySlug(slug)).rootPath,
  };

  function globalChanged(): void {
    reconcileAll();
    ports.capabilitiesChanged();
  }
}
