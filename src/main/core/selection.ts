import type { CoreFamilyName } from "@riziro/shared/core";
import type { CoreTargetSnapshot } from "@riziro/shared/core-target";

/** What the host asks of a connection to one Core. */
export interface CoreClient {
  /** As the Core has told them last. */
  readonly capabilities: readonly string[];
  /** Asks for an operation of one family. Rejects with the Core's own refusal. */
  operate(family: CoreFamilyName, operation: string, args: readonly unknown[]): Promise<unknown>;
  applySessionUiAction(sessionId: string, action: unknown): Promise<CoreSession>;
  updateSessionMeta(sessionId: string, patch: unknown): Promise<CoreSession>;
}

/** A session record as its Core answers it. */
export type CoreSession = { id: string } & Record<string, unknown>;

/** Who serves sessions, chat and planning now. A Core that owns them may be out of reach: then it has no client. */
export type CoreSelection = { readonly targetId: string; readonly generation: number } & (
  | { readonly owner: "desktop"; readonly client?: undefined }
  | { readonly owner: "local-core"; readonly client?: CoreClient }
  | { readonly owner: "remote-core"; readonly coreId: string; readonly client?: CoreClient }
);

/** Knows the Core targets and the selected one. The connection to other Cores takes its place behind this interface. */
export interface CoreTargets {
  snapshot(): CoreTargetSnapshot;
  selection(): CoreSelection;
}

/** Without any other Core the desktop is the only target and serves everything itself. */
export const desktopAlone: CoreTargets = {
  snapshot: () => ({
    currentId: "local",
    generation: 0,
    targets: [{ id: "local", name: "Desktop", kind: "local", status: "connected", executionOwner: "legacy" }],
  }),
  selection: () => ({ owner: "desktop", targetId: "local", generation: 0 }),
};

/** Taken before a wait, it tells afterwards whether the same Core still answers for the same target. */
export function markSelection(targets: CoreTargets): () => boolean {
  const before = targets.selection();
  return () => {
    const now = targets.selection();
    return now.targetId === before.targetId && now.generation === before.generation && now.client === before.client;
  };
}
