import { flushSync } from "react-dom";
import { findDraftsWithFiles } from "../../attachments";
import { isStillAt, notePlace, type NotedPlace } from "../../lib/hands";
import { holdKeysUntilNoticed } from "../../lib/keys-without-place";
import { writeAhead } from "../../lib/write-ahead";
import { appModeAtom, createSession, draftsAtoms, frontSessionIdAtom, type SessionType, type Store } from "../../state";
import { focusHome } from "../../state/keys";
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
  const place = notePlace();
  const handOver = writeAhead("新会话的消息");
  const mode = store.get(appModeAtom);
  const id = await createFreeSession(store, mode, place, workspaceId);
  requestAnimationFrame(
    () =>
      void handOver((words, hadFocus) => {
        // Without a new session the words are kept in the one that is there. Enter would send them to the wrong one.
        const home = id ?? store.get(frontSessionIdAtom);
        if (words && home) {
          const draft = store.get(draftsAtoms[mode]).get(home) ?? "";
          flushSync(() => store.set(draftsAtoms[mode], (drafts) => new Map([...drafts, [home, draft + words]])));
        }
        if (!hadFocus && !isStillAt(place)) return;
        focusHome();
        if (!id) holdKeysUntilNoticed();
      }),
  );
}
