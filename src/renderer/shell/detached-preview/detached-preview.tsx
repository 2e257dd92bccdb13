/*
 * Shows the last entry of a stack of previews that lives in a shared atom. Going back drops that
 * entry, and a mode change replaces it with a changed copy, so the entries below stay as they
 * were. Stack depth and path together key the panel, which makes a step back mount a fresh one
 * even when both entries show the same path.
 */
import { useAtom, useSetAtom } from "jotai";
import { ArrowLeft, RefreshCw } from "lucide-react";
import { useEffect, useState } from "react";
import { legiblePath } from "../../lib/display-path";
import { FilePlaceButton } from "../../attachments";
import { legibleName } from "../../lib/paths";
import { detachedPreviewsAtom, sessionFileRefreshCountersAtom } from "../../state";
import { IconButton } from "../../ui/icon-button";
import { PathText } from "../../ui/path-text";
import { Tooltip } from "../../ui/tooltip";
import { DefaultAppOpenButton } from "../../views/preview/frame/default-app-open-button";
import { getPreviewFilePath } from "../../views/preview/frame/preview-paths";
import { usePreviewAccess } from "../../views/preview/frame/use-preview-access";
import { PreviewPanel } from "../../views/preview/preview-panel";
import { PreviewToolsPlace } from "../../views/preview/preview-view";
import { DocumentLinks } from "../document-links";

export function DetachedPreview({ sessionId }: { sessionId: string }) {
  const [shown, setShown] = useAtom(detachedPreviewsAtom);
  const countRefresh = useSetAtom(sessionFileRefreshCountersAtom);
  // The element is kept in state, not in a ref, because it exists only after the first render.
  // Setting it renders again and hands the header's slot to PreviewToolsPlace.
  const [toolsPlace, setToolsPlace] = useState<HTMLElement | null>(null);
  // The stack must hold at least one entry. The back button keeps to this, as it appears only with
  // two or more.
  const state = shown!.at(-1)!;
  const access = usePreviewAccess(sessionId, state);
  const filePath = getPreviewFilePath(state);
  const name = legibleName(filePath);
  // The title set while loading gives way to the file's name here, and later follows the stack.
  // The void keeps the assigned string from being returned to React as a cleanup.
  useEffect(() => void (document.title = name), [name]);

  // A new Map is needed for the atom to notice the change. The count is per session: a session
  // without an entry goes from 0 to 1, and the others keep theirs.
  const refresh = () =>
    countRefresh((counters) => new Map(counters).set(sessionId, (counters.get(sessionId) ?? 0) + 1));

  return (
    <PreviewToolsPlace value={toolsPlace}>
      <DocumentLinks sessionId={sessionId} />
      <div className="flex h-full flex-col">
        <header className="flex min-h-12 shrink-0 items-center gap-1 border-b border-border px-3 py-1">
          {shown!.length > 1 && (
            <IconButton
              size="small"
              label="返回上一个文件"
              icon={<ArrowLeft />}
              onClick={() => setShown(shown!.slice(0, -1))}
            />
          )}
          <Tooltip text={legiblePath(filePath)}>
            <div className="min-w-24 flex-1">
              <h1 className="truncate text-control font-medium">{name}</h1>
              <p className="flex text-caption text-muted-foreground">
                <PathText>{legiblePath(filePath)}</PathText>
              </p>
            </div>
          </Tooltip>
          <div ref={setToolsPlace} className="flex min-w-0 items-center gap-1" />
          <DefaultAppOpenButton filePath={filePath} access={access} />
          <FilePlaceButton path={filePath} access={access} />
          <IconButton size="small" label="刷新预览" icon={<RefreshCw />} onClick={refresh} />
        </header>
        <div className="min-h-0 flex-1">
          <PreviewPanel
            key={`${shown!.length}\n${filePath}`}
            sessionId={sessionId}
            state={state}
            isActive
            hasContents
            onModeChange={(previewOnly) => setShown([...shown!.slice(0, -1), { ...state, previewOnly }])}
          />
        </div>
      </div>
    </PreviewToolsPlace>
  );
}
