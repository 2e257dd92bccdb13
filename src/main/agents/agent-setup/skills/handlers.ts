/*
 * Answers the page's messages about a workspace's Skills and the global ones, mostly by handing
 * the arguments to helpers that share one store. Whatever alters Skills runs inside the store's
 * `change`, so that changes wait for each other, while plain reads go straight through. The two
 * lists first await `ensureReady`, which queues a change of its own and therefore stands outside
 * `change`. Flags from the page are compared with exact booleans, so that leaving one out has a
 * fixed meaning.
 */
import type { PageMessages } from "@riziro/desktop";
import { readSkillText } from "@riziro/storage/skills";
import type { CardReminders } from "./card-reminders";
import { readCard, resolveCardReminder, writeCard } from "./cards";
import { createGlobalChanges } from "./global-changes";
import { importSkillFolder } from "./folder-import";
import type { SkillLists } from "./lists";
import type { SkillStore } from "./store";
import { setGlobalEnabledFromOutside, toggleSkill } from "./switching";
import { createWorkspaceChanges } from "./workspace-changes";

interface SkillParts {
  store: SkillStore;
  lists: SkillLists;
  reminders: CardReminders;
  ensureReady(): Promise<void>;
}

export function registerSkillHandlers(messages: PageMessages, parts: SkillParts): void {
  const { store, lists, reminders, ensureReady } = parts;
  const { globals, change } = store;
  const own = createWorkspaceChanges(store, lists);
  const shared = createGlobalChanges(store);

  messages.handle("agent:get-skills", async (_, slug) => {
    await ensureReady();
    return lists.listWorkspaceSkills(slug);
  });
  messages.handle("agent:toggle-skill", (_, ...choice) => change(() => toggleSkill(store, choice)));
  messages.handle("agent:create-skill", (_, workspaceSlug, skillSlug, name, description, content) =>
    change(() => own.create({ workspaceSlug, skillSlug, name, description, content })),
  );
  messages.handle("agent:delete-skill", (_, ...skill) => change(() => own.remove(...skill)));
  // Just an explicit false gives up the workspace's copy; an argument that is left out keeps it.
  messages.handle("agent:promote-skill-to-global", (_, workspaceSlug, skillSlug, targets, keepsCopy) =>
    change(() => own.promote(workspaceSlug, skillSlug, targets, keepsCopy !== false)),
  );
  messages.handle("agent:get-other-workspace-skills", (_, slug) => own.listOthers(slug));
  messages.handle("agent:import-skill-from-workspace", (_, ...names) => change(() => own.importFrom(...names)));
  messages.handle("agent:import-skill-folder", async ({ window }, workspaceSlug) => {
    // The result is dropped: a slug that this call rejects fails here, before a dialog opens.
    store.workspaceOf(workspaceSlug);
    // Asked outside `change`, because other changes would otherwise wait for as long as the dialog
    // stays open. An empty answer leaves `folder` undefined, and the page gets null.
    const [folder] = await store.ports.dialogs.openFiles({ window, title: "选择 Skill 文件夹", directories: true });
    return folder ? change(() => importSkillFolder(store, lists, workspaceSlug, folder)) : null;
  });
  messages.handle("agent:update-skill-from-source", (_, ...names) => change(() => own.updateFromSource(...names)));
  messages.handle("agent:resolve-skill-card-reminder", (_, target, decision) =>
    change(() => resolveCardReminder(store, reminders, target, decision)),
  );

  messages.handle("global-skill:list", async (_, workspaceSlug) => {
    await ensureReady();
    return lists.listGlobalSkills(workspaceSlug);
  });
  messages.handle("global-skill:read", (_, skillId) => readSkillText(globals.find(skillId).path));
  messages.handle("global-skill:read-card", (_, skillId) => readCard(globals.find(skillId)));
  messages.handle("global-skill:write-card", (_, skillId, patch) =>
    change(() => writeCard(store.findOwnGlobal(skillId), patch)),
  );
  // Anything but true, a missing value included, switches the Skill off.
  messages.handle("global-skill:set-enabled", (_, workspaceSlug, skillId, enabled) =>
    change(() => setGlobalEnabledFromOutside(store, workspaceSlug, skillId, enabled === true)),
  );

  messages.handle("global-skill:create-user", (_, slug, name, description, content, importMarkdown) =>
    change(() => shared.create({ slug, name, description, content, isImported: importMarkdown === true })),
  );
  // No scope is assumed, since a wrong guess would put the text into the global Skill when it was
  // meant for one workspace, or the other way round. An unknown scope throws before a change is
  // queued.
  messages.handle("global-skill:save", (_, skillId, content, workspaceSlug, scope) => {
    if (scope === "global") return change(() => shared.saveGlobal(skillId, content));
    if (scope === "workspace") return change(() => shared.saveToWorkspace(skillId, workspaceSlug, content));
    throw new Error("必须明确选择全局版本或当前工作区");
  });
  messages.handle("global-skill:copy-to-user", (_, ...names) => change(() => shared.copyToUser(...names)));
  messages.handle("global-skill:copy-to-workspace", (_, ...names) => change(() => shared.copyToWorkspace(...names)));
  messages.handle("global-skill:get-delete-blockers", (_, skillId) => shared.deleteBlockersOf(skillId));
  messages.handle("global-skill:delete-user", (_, ...request) => change(() => shared.remove(...request)));
}
