import type { DesktopWindow } from "@riziro/desktop";
import type { CoreCatalogCache } from "@riziro/shared/messages";
import type { Core } from ".";
import type { DesktopAnswers } from "./answered-by-owner";

/**
 * The lists that each Core gave last: a window that comes to it shows them until it has answered anew. They are held in
 * memory, since nothing of a Core lies on this machine.
 */
export function createCatalogCache({ targets, askFor }: Pick<Core, "targets" | "askFor">) {
  const caches = new Map<string, CoreCatalogCache>();
  function note(window: DesktopWindow, lists: Pick<CoreCatalogCache, "sessions" | "workspaces">): void {
    const selection = targets.selection(window.id);
    if (selection.owner === "desktop") return;
    const { targetId, coreId } = selection;
    caches.set(targetId, { ...caches.get(targetId), ...lists, targetId, coreId, savedAt: Date.now() });
  }
  const answers: DesktopAnswers = {
    async "agent:list-sessions"({ window }, isWhole) {
      const sessions = await askFor(window)("agent:list-sessions", isWhole);
      if (isWhole) note(window, { sessions });
      return sessions;
    },
    async "agent:list-workspaces"({ window }) {
      const workspaces = await askFor(window)("agent:list-workspaces");
      note(window, { workspaces });
      return workspaces;
    },
  };
  return { answers, of: (window: DesktopWindow) => caches.get(targets.selection(window.id).targetId) ?? null };
}
