import type { PageMessages } from "@riziro/desktop";

/** The lists that pages keep and load again when they hear that one changed. */
export type Catalog = "channels" | "conversations" | "sessions";

/** Tells every window that one of these lists is no longer what it was. */
export function createCatalogChanges(messages: PageMessages): (catalog: Catalog) => void {
  let revision = 0;
  return (catalog) =>
    messages.sendToAll("agent:stream:event", {
      sessionId: "",
      payload: { kind: "catalog_invalidation", catalog, workspaceSlug: null, revision: ++revision },
    });
}
