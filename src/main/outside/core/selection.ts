import type { CoreCommand } from "@riziro/shared/core";
import type { CoreTargetSnapshot } from "@riziro/shared/core-target";
import type { CoreCall } from "./wire/calls";

/** What the host asks of a connection to one Core. */
export interface CoreClient {
  /** As the Core has told them last. */
  readonly capabilities: readonly string[];
  /** Rejects with the Core's own refusal. Nothing is ever sent a second time. */
  ask(call: CoreCall | CoreCommand): Promise<unknown>;
}

/** Who serves sessions, chat and planning now. A Core that owns them may be out of reach: then it has no client. */
export type CoreSelection = { readonly targetId: string; readonly generation: number } & (
  | { readonly owner: "desktop"; readonly client?: undefined }
  /** On this machine, with the data that was this desktop's. */
  | { readonly owner: "local-core"; readonly coreId: string; readonly client?: CoreClient | undefined }
  | { readonly owner: "remote-core"; readonly coreId: string; readonly client?: CoreClient | undefined }
);

/** Knows the Core targets, and which one each window works with. Without a window it is the one of the main window. */
export interface CoreTargets {
  snapshot(windowId?: string): CoreTargetSnapshot;
  selection(windowId?: string): CoreSelection;
}

/** Taken before a wait, it tells afterwards whether the same Core still answers for the same target. */
export function markSelection(targets: CoreTargets, windowId?: string): () => boolean {
  const before = targets.selection(windowId);
  return () => {
    const now = targets.selection(windowId);
    return now.targetId === before.targetId && now.generation === before.generation && now.client === before.client;
  };
}
