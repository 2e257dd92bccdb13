/*
 * Connects a page's messages about Skills to the store, the lists and the card functions. Requests
 * that change something run inside store.change, while those that read answer directly. The
 * handlers that list Skills wait for ensureReady first, so they answer from what is there after it
 * has finished.
 */
import type { PageMessages } from "@riziro/desktop";
import { readSkillText } from "@riziro/session-store/skills";
import type { CardReminders } from "./card-reminders";
import { readCard, resolveCardReminder, writeCard } from "./cards";
import type { SkillLists } from "./lists";
import type { SkillStore } from "./store";
import { setGlobalEnabled, toggleSkill } from "./switching";

export interface SkillParts {
  store: SkillStore;
  lists: SkillLists;
  reminders: CardReminders;
  ensureReady(): Promise<void>;
}

export function registerSkillHandlers(messages: PageMessages, parts: SkillParts): void {
  const { store, lists, reminders, ensureReady } = parts;
  const { globals, workspaces, change } = store;

  messages.handle("agent:get-skills", async (_, slug) => {
    await ensureReady();
    return lists.listWorkspaceSkills(slug);
  });
  messages.handle("agent:get-skills-dir", (_, slug) => store.placesOf(slug).active);
  messages.handle("agent:get-default-skill-slugs", async () => {
    await ensureReady();
    // An empty array vanishes in flatMap, so this filters by type and picks the slug in one pass.
    return globals.list().flatMap(({ type, slug }) => (type === "builtin-meta" ? slug : []));
  });
  messages.handle("agent:toggle-skill", (_, ...choice) => change(() => toggleSkill(store, choice)));
  messages.handle("agent:resolve-skill-card-reminder", (_, target, decision) =>
    change(() => resolveCardReminder(store, reminders, target, decision)),
  );

  messages.handle("global-skill:list", async (_, workspaceSlug) => {
    await ensureReady();
    return lists.listGlobalSkills(workspaceSlug);
  });
  messages.handle("global-skill:read", (_, skillId) => readSkillText(globals.find(skillId).path));
  messages.handle("global-skill:read-card", (_, skillId) => readCard(globals.find(skillId).path));
  // The lookup happens inside the change, so the path is the one that holds when the change runs.
  // Unlike reading, writing goes through findOwnGlobal.
  messages.handle("global-skill:write-card", (_, skillId, patch) =>
    change(() => writeCard(store.findOwnGlobal(skillId).path, patch)),
  );
  // Anything but a real true from the page, such as undefined or "true", switches the Skill off.
  messages.handle("global-skill:set-enabled", (_, workspaceSlug, skillId, enabled) =>
    change(() => setGlobalEnabled(store, workspaceSlug, skillId, enabled === true)),
  );
  messages.handle("global-skill:get-overrides", (_, slug) => workspaces.readWorkspaceSkillOverrides(slug));
}
