import type { PageMessages } from "@riziro/desktop";

/** Tells every window that a list which it keeps has changed, so that it loads the list again. */
export function createCatalogNotices(messages: Pick<PageMessages, "sendToAll">): (catalog: string) => void {
  let revision = 0;
  return (catalog) =>
    messages.sendToAll("agent:stream:event", {
      sessionId: "",
      payload: { kind: "catalog_invalidation", catalog, workspaceSlug: null, revision: ++revision },
    });
}
