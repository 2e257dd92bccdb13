import { desktopAPI } from "../lib/desktop-api";

/** Calls back when something that pages keep has changed in the host; returns the end of it. */
export function onCatalogChanged(
  catalog: "account" | "channels" | "conversations" | "presets" | "scratch-pad" | "system-prompts" | "user-profile",
  changed: () => void,
): () => void {
  return desktopAPI.onAgentStreamEvent(({ payload }) => {
    if (payload.kind !== "catalog_invalidation" || payload.catalog !== catalog) return;
    if (payload.workspaceSlug !== null) return;
    changed();
  });
}
