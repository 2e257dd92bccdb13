/*
 * Keeps the list of workspaces and their managed folders in step. Changes to the list go through
 * `store`, which writes it, renews the notes in the folders and tells the windows; only `rebuild`
 * replaces a lost list by another way. The notes and the session folders are what a missing or
 * damaged list is restored from. While a workspace is in `leaving`, `known` refuses it, though
 * `get` and the list still show it.
 */
import { randomUUID } from "node:crypto";
import { createWorkspaceList } from "@riziro/storage/workspaces";
import type { AgentWorkspace, WorkspaceUpdate } from "@riziro/shared/messages";
import type { SessionsPorts } from "../ports";
import { createManagedFolders } from "./managed-folder";
import { DEFAULT_SLUG, slugFor } from "./slug";

export type Workspaces = ReturnType<typeof createWorkspaces>;

const DEFAULT_NAME = "默认工作区";

type Identity = Pick<AgentWorkspace, "id" | "slug">;

export function createWorkspaces({ layout, windows }: SessionsPorts) {
  const folders = createManagedFolders(layout.agentWorkspacesDir);
  const list = createWorkspaceList({
    path: layout.agentWorkspacesIndexPath,
    hasHistory: () => folders.slugs().some((slug) => folders.sessionIdsIn(slug).length > 0),
    settleFolder: ({ slug }) => folders.settle(slug),
    migrateFolder({ slug }, fromVersion) {
      if (fromVersion < 2) folders.enableSkillCreator(slug);
    },
  });
  /** The workspaces that are being deleted, removed or copied to another place: nothing new may begin in them. */
  const leaving = new Set<string>();

  const get = (id: string) => list.read().find((workspace) => workspace.id === id);
  const findBySlug = (slug: string) => list.read().find((workspace) => workspace.slug === slug);

  // For whatever is to begin or change in a workspace: one that is leaving counts as absent here.
  // Use `get` to look at it regardless.
  function known(id: string): AgentWorkspace {
    const workspace = get(id);
    if (!workspace || leaving.has(id)) throw new Error(`Agent 工作区不存在: ${id}`);
    return workspace;
  }

  function store(workspaces: readonly AgentWorkspace[]): void {
    // The list comes first: if writing it throws, no note is changed and no window is told.
    list.write(workspaces);
    // The folder of one that is being deleted must not come back.
    for (const workspace of workspaces) if (!leaving.has(workspace.id)) folders.note(workspace);
    windows.sendToAll("agent-workspaces:changed");
  }

  // `ownId` lets a workspace keep its own name in an update. The comparison is exact, so "Notes"
  // and "notes" can both exist.
  function assertNameFree(name: string, ownId?: string): void {
    if (list.read().some((other) => other.name === name && other.id !== ownId)) {
      throw new Error(`工作区名称「${name}」已存在`);
    }
  }

  function ensureDefault(): AgentWorkspace {
    const found = findBySlug(DEFAULT_SLUG);
    if (found) return found;
    // Checked only when the default is missing, so with a read-only list that has one this still
    // succeeds.
    list.assertWritable();
    const workspace = newWorkspace(DEFAULT_NAME, DEFAULT_SLUG);
    folders.prepare(DEFAULT_SLUG);
    store([...list.read(), workspace]);
    console.info("[Agent 工作区] 已创建默认工作区");
    return workspace;
  }

  /** A folder that no entry names is somebody's work all the same, and not a new workspace's to inherit or to remove. */
  const freeSlug = (name: string) => slugFor(name, [...list.read().map((other) => other.slug), ...folders.slugs()]);

  function addProject(name: string, rootPath: string, former?: Identity): AgentWorkspace {
    // Before `freeSlug` reads the list, so that the slug of the default is already taken.
    ensureDefault();
    const workspace: AgentWorkspace = {
      ...newWorkspace(name, freeSlug(name)),
      ...former,
      storageMode: "project",
      rootPath,
    };
    store([workspace, ...list.read()]);
    return workspace;
  }

  // Keeps the position in the list. An id that is not listed changes no entry, yet the list is
  // written and the windows are told.
  const replace = (workspace: AgentWorkspace) =>
    store(list.read().map((other) => (other.id === workspace.id ? workspace : other)));

  function drop(id: string): void {
    const dropped = get(id);
    if (dropped) folders.forget(dropped.slug);
    store(list.read().filter((other) => other.id !== id));
  }

  async function whileLeaving(id: string, work: () => Promise<void>): Promise<void> {
    // `known` throws for an id that is leaving already, so two such works never overlap on one
    // workspace. Afterwards the mark goes, also when the work has failed.
    leaving.add(known(id).id);
    await work().finally(() => leaving.delete(id));
  }

  /** A workspace that comes from another computer stays who it was there, as far as nobody else is that here. */
  function identityOf(name: string, former?: Identity): Identity {
    // Id and slug are judged apart. If the former id is listed here but its slug is free in both
    // list and folders, the workspace gets a new id and keeps the slug.
    const isSlugFree = former && !findBySlug(former.slug) && folders.isFree(former.slug);
    return {
      id: former && !get(former.id) ? former.id : randomUUID(),
      slug: isSlugFree ? former.slug : freeSlug(name),
    };
  }

  async function create(name: string, former?: Identity): Promise<AgentWorkspace> {
    list.assertWritable();
    ensureDefault();
    assertNameFree(name);
    const { id, slug } = identityOf(name, former);
    try {
      // The folder is made before the entry, so a failure here leaves nothing in the list.
      folders.prepare(slug);
    } catch (cause) {
      console.error(`[Agent 工作区] 创建工作区失败 (${name}, slug: ${slug}):`, cause);
      // A failed cleanup is only logged; the caller gets the error that stopped the creation.
      await folders.remove(slug).catch((error: unknown) => {
        console.warn(`[Agent 工作区] 创建失败后清理目录失败 (${slug}):`, error);
      });
      throw new Error(`创建项目失败: ${(cause as Error).message || "初始化项目目录失败"}`, { cause });
    }
    const workspace = { ...newWorkspace(name, slug), id };
    store([workspace, ...list.read()]);
    console.info(`[Agent 工作区] 已创建个人工作区: ${name} (slug: ${slug})`);
    return workspace;
  }

  function update(id: string, { name, archived }: WorkspaceUpdate): AgentWorkspace {
    // Both archive fields are split off, so that they are missing from the result unless they are
    // put back below.
    const { archived: wasArchived, archivedAt, ...workspace } = known(id);
    if (name !== undefined) assertNameFree(name, id);
    if (archived && workspace.slug === DEFAULT_SLUG) throw new Error("默认工作区不能收纳");
    const now = Date.now();
    // Without `archived` the old state stays. Archiving again keeps the first `archivedAt`, and
    // `false` leaves out both fields.
    const updated = {
      ...workspace,
      name: name ?? workspace.name,
      updatedAt: now,
      ...((archived ?? wasArchived) && { archived: true, archivedAt: (wasArchived && archivedAt) || now }),
    };
    replace(updated);
    const note = archived === undefined ? "" : archived ? " [已收纳]" : " [已取出]";
    console.info(`[Agent 工作区] 已更新工作区: ${updated.name} (${id})${note}`);
    return updated;
  }

  /** Workspaces that are not named follow, in the order that they had. */
  function reorder(orderedIds: readonly string[]): AgentWorkspace[] {
    // With a, b, c listed and c, a asked for, the ranks are a 1, b 2, c 0, which gives c, a, b.
    // Equal ranks keep their order because the sort is stable, and unknown ids have no effect.
    const rankOf = ({ id }: AgentWorkspace) => (orderedIds.includes(id) ? orderedIds.indexOf(id) : orderedIds.length);
    const ordered = list.read().toSorted((one, other) => rankOf(one) - rankOf(other));
    store(ordered);
    return ordered;
  }

  /** For those that the application keeps; a project is only unbound. */
  async function remove(id: string, deleteContent: () => Promise<void>): Promise<void> {
    list.assertWritable();
    const { name, slug } = known(id);
    if (slug === DEFAULT_SLUG) throw new Error("默认项目不能删除");
    if (list.read().length <= 1) throw new Error("至少需要保留一个项目");
    folders.assertOwnFolder(slug);
    await whileLeaving(id, async () => {
      await deleteContent();
      // Read again, since the list may have changed while the content was being deleted. `known`
      // would throw here, as the workspace is leaving.
      const now = get(id);
      if (now?.slug !== slug || now.storageMode === "project") throw new Error("工作区身份已变化，保留目录并中止删除");
      await folders.remove(slug);
    });
    // Reached only when content and folder are gone. After a failure the entry stays listed and
    // can be used or deleted again.
    drop(id);
    console.info(`[Agent 工作区] 已删除工作区: ${name} (slug: ${slug})`);
  }

  /** An older list may have come back, from a backup or through a sync program. */
  function listMissing(): void {
    if (list.isReadOnly()) return;
    const listed = list.read();
    // Either match is enough: adding a note whose id or slug is in use would give two entries the
    // same one.
    const isListed = (one: AgentWorkspace) => listed.some(({ id, slug }) => id === one.id || slug === one.slug);
    const missing = folders.slugs().flatMap((slug) => folders.noteIn(slug) ?? []);
    const newer = missing.filter((workspace) => !isListed(workspace));
    // With nothing to add, the notes are renewed from the list instead.
    if (newer.length === 0) return listed.forEach(folders.note);
    store([...listed, ...newer]);
    console.warn(`[Agent 工作区] 工作区列表缺少 ${newer.length} 个仍有文件夹的工作区，已重新列出`);
  }

  /**
   * Every folder is a workspace. One of which neither a note nor the damaged list tells has lost its name, but the sessions in
   * it still know its id.
   */
  function rebuild(workspaceIdOf: (sessionId: string) => string | null | undefined): void {
    const left = new Map(list.left().map((workspace) => [workspace.slug, workspace]));
    const slugs = new Set(folders.slugs());
    // Entries of the damaged list lead, in their order, and folders that it does not name follow.
    // With b, a left and folders a, b, c this gives b, a, c; an entry without a folder is dropped.
    const inOrder = [...new Set([...left.keys(), ...slugs])].filter((slug) => slugs.has(slug));
    const found = inOrder.map((slug) => {
      const workspace = newWorkspace(slug === DEFAULT_SLUG ? DEFAULT_NAME : slug, slug);
      // The first session that knows a workspace id decides. Only if none does is the new random
      // id used.
      const id = folders.sessionIdsIn(slug).map(workspaceIdOf).find(Boolean) ?? workspace.id;
      // The note in the folder wins over the damaged list, and both over an entry made up from the
      // slug.
      return folders.noteIn(slug) ?? left.get(slug) ?? { ...workspace, id };
    });
    list.replaceLost(found);
  }

  /** The workspace that holds a folder for the session. */
  function homes(): Map<string, string> {
    // If two workspaces hold a folder for the same session, the one later in the list wins.
    return new Map(
      list.read().flatMap(({ id, slug }) => folders.sessionIdsIn(slug).map((name) => [name, id] as const)),
    );
  }

  return {
    list: list.read,
    get,
    known,
    findBySlug,
    isReadOnly: list.isReadOnly,
    assertWritable: list.assertWritable,
    ensureDefault,
    identityOf,
    addProject,
    replace,
    drop,
    whileLeaving,
    // No id at all counts as not leaving.
    isLeaving: (id: string | null | undefined) => leaving.has(id ?? ""),
    slugsOnDisk: folders.slugs,
    prepareFolder: folders.prepare,
    create,
    update,
    reorder,
    remove,
    rebuild,
    listMissing,
    homes,
  };
}

/**
 * Id and slug are only a start: callers that know a former identity lay it over this.
 */
function newWorkspace(name: string, slug: string): AgentWorkspace {
  const now = Date.now();
  return { id: randomUUID(), name, slug, createdAt: now, updatedAt: now, type: "personal" };
}
