import { findDraftsWithFiles } from "../../attachments";
import type { NotedPlace } from "../../lib/hands";
import { appModeAtom, createSession, writeOnIn, type SessionType, type Store } from "../../state";
import { listViewAtom } from "./sidebar-atoms";

/** Like `createSession`, but an empty one with files that the person has put there is not used again. */
export async function createFreeSession(
  store: Store,
  type: SessionType,
  place: NotedPlace,
  workspaceId?: string,
): Promise<string | undefined> {
  const isTaken = await findDraftsWithFiles().catch((error: unknown) => {
    console.error("[创建会话] 读取草稿的附件失败:", error);
    return () => true;
  });
  return createSession(store, type, place, { workspaceId, isTaken });
}

/** Creates a session of the window's mode to write in at once, and shows the list in which it will stand. */
export async function newSession(store: Store, workspaceId?: string): Promise<void> {
  store.set(listViewAtom, "current");
  const type = store.get(appModeAtom);
  await writeOnIn(store, async (place) => {
    const sessionId = await createFreeSession(store, type, place, workspaceId);
    return sessionId ? { type, sessionId } : undefined;
  });
}
