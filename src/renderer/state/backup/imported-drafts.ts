import { desktopAPI } from "../../lib/desktop-api";
import type { Store } from "../core-target/core-target-atoms";
import { draftsAtoms } from "../sessions/session-atoms";

/** Takes what was written and not sent on another computer into this one's keeping. What is written here stays. */
export function takeImportedDrafts(store: Store): () => void {
  async function take(): Promise<void> {
    const imported = await desktopAPI.migrationGetDrafts();
    if (!imported) return;
    for (const kind of ["chat", "agent"] as const) {
      store.set(draftsAtoms[kind], (drafts) => new Map([...Object.entries(imported[kind]), ...drafts]));
    }
    await desktopAPI.migrationForgetDrafts();
  }
  const takeNow = () => void take().catch((error: unknown) => console.error("[草稿] 导入失败:", error));
  takeNow();
  return desktopAPI.onMigrationDraftsArrived(takeNow);
}
