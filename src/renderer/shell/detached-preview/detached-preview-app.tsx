/*
 * Reads a preview id from the window's address, fetches its data from the host and puts it into
 * the store as a list with one entry. The session id is kept in component state and doubles as the
 * sign that loading is over: until it is set, a notice shows progress or the failure.
 */
import type { DetachedPreviewData } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { legibleName } from "../../lib/paths";
import { detachedPreviewsAtom, type Store } from "../../state";
import { followDrafts } from "../../state/previews/text-drafts";
import { StatusNotice } from "../../ui/status-notice";
import { announcePageReady } from "../entry/boot-sheet";
import { DetachedPreview } from "./detached-preview";

/** A preview in a window of its own. The host knows what it shows for as long as the window is there. */
export function DetachedPreviewApp() {
  const store = useStore();
  const [sessionId, setSessionId] = useState<string>();
  const [failure, setFailure] = useState<string>();

  useEffect(() => {
    // The page is announced as ready without waiting for this, so the loading notice can already
    // be seen.
    load(store).then(setSessionId, (error: unknown) => setFailure((error as Error).message || "无法打开预览"));
    announcePageReady();
    return followDrafts();
  }, [store]);

  return (
    <main className="h-full bg-card text-foreground">
      {sessionId ? (
        <DetachedPreview sessionId={sessionId} />
      ) : (
        <StatusNotice isLoading={!failure} message={failure ?? "正在打开预览..."} />
      )}
    </main>
  );
}

async function load(store: Store): Promise<string> {
  const previewId = new URLSearchParams(location.search).get("previewId");
  if (!previewId) throw new Error("缺少预览窗口 ID");
  const data = await desktopAPI.getDetachedPreviewData(previewId).catch((error: unknown) => {
    console.error("[DetachedPreviewApp] 加载预览数据失败:", error);
    throw new Error("加载预览数据失败");
  });
  if (!data) throw new Error("预览数据已失效");
  document.title = data.title || legibleName(data.filePath);
  // This must come before the session id is returned: DetachedPreview mounts once that id is set
  // and reads the last entry without a check.
  store.set(detachedPreviewsAtom, [previewStateOf(data)]);
  return data.sessionId;
}

function previewStateOf({ id: _, title: __, sessionId: ___, ...shown }: DetachedPreviewData) {
  // The spread comes last, so a previewOnly or readOnly in the data replaces the default here.
  return { previewOnly: true, readOnly: false, ...shown };
}
