/*
 * Draws one file's preview below a header with its name, path and buttons. The tab's id finds its
 * entry in the shared map of preview states, and the session and that entry give the access. When
 * either is missing, a notice takes the place of the panel. The panel's key joins session, path
 * and revision, so a change in one of them mounts it anew. Controls of the view below reach the
 * header through the element that `PreviewToolsPlace` hands down.
 */
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { X } from "lucide-react";
import { useState, type ReactNode } from "react";
import { legiblePath } from "../../lib/display-path";
import { FilePlaceButton } from "../../attachments";
import { legibleName } from "../../lib/paths";
import { toast } from "../../lib/toast";
import { closeTabsOf, filePreviewStatesAtom, foregroundTabIdAtom, isOnRightSurface, type TabRecord } from "../../state";
import { IconButton } from "../../ui/icon-button";
import { PathText } from "../../ui/path-text";
import { StatusNotice } from "../../ui/status-notice";
import { Tooltip } from "../../ui/tooltip";
import { DefaultAppOpenButton } from "./frame/default-app-open-button";
import { getPreviewFilePath } from "./frame/preview-paths";
import { usePreviewAccess } from "./frame/use-preview-access";
import { PreviewPanel } from "./preview-panel";
import { PreviewToolsPlace } from "./preview-view";

/** A file of an agent's session, or its changes. */
export function PreviewTab({ tab }: { tab: TabRecord }) {
  // A tab without a path of its own falls back to its title, so the header has a name to show even
  // when the state is gone.
  const { id, sessionId, filePath = tab.title } = tab;
  const state = useAtomValue(filePreviewStatesAtom).get(id);
  // A change of mode puts in a copied map with a replaced entry: jotai compares by identity, so
  // changing the old map in place would redraw nothing.
  const setStates = useSetAtom(filePreviewStatesAtom);
  const isActive = useAtomValue(foregroundTabIdAtom) === id;
  const store = useStore();
  // State and not a ref, because the element exists only after the first commit. Setting it
  // renders again, and only then do the view's controls have a place to be drawn in.
  const [toolsPlace, setToolsPlace] = useState<HTMLElement | null>(null);
  const access = usePreviewAccess(sessionId, state);
  // On the right surface the tab gets no close button here; elsewhere the same button serves both
  // headers below.
  const close = isOnRightSurface(tab) ? null : (
    <IconButton size="small" label="关闭预览" icon={<X />} onClick={() => closeTabsOf(store, [id])} />
  );

  // All hooks stand above this return, so their order stays the same when the state comes or goes.
  if (!state || !access) {
    return (
      <div className="flex h-full flex-col">
        <Header name={legibleName(filePath)} path={filePath}>
          <span className="flex-1" />
          {close}
        </Header>
        <StatusNotice message="预览状态已失效，请重新打开该文件" />
      </div>
    );
  }

  // The buttons that open or place the file work with this path, while the header shows and copies
  // `state.filePath`.
  const fullPath = getPreviewFilePath(state);
  return (
    <PreviewToolsPlace value={toolsPlace}>
      <div className="flex h-full flex-col">
        {/* A copy has no place of its own. */}
        <Header name={legibleName(filePath)} path={state.isCopy ? legibleName(filePath) : state.filePath}>
          {state.isCopy ? <span className="flex-1" /> : <PathButton path={state.filePath} />}
          <div ref={setToolsPlace} className="flex min-w-0 items-center gap-1" />
          <DefaultAppOpenButton filePath={fullPath} access={access} variant="icon" />
          <FilePlaceButton path={fullPath} access={access} />
          {close}
        </Header>
        <div data-preview-tab-id={id} className="min-h-0 flex-1">
          <PreviewPanel
            key={[sessionId, state.filePath, state.previewRevision].join("\n")}
            sessionId={sessionId}
            state={state}
            isActive={isActive}
            hasContents={!isOnRightSurface(tab)}
            onModeChange={(previewOnly) => setStates((states) => new Map(states).set(id, { ...state, previewOnly }))}
          />
        </div>
      </div>
    </PreviewToolsPlace>
  );
}

function Header({ name, path, children }: { name: string; path: string; children: ReactNode }) {
  return (
    <header className="@container shrink-0 border-b border-border">
      <div className="flex min-h-10 flex-wrap items-center justify-end gap-x-1 gap-y-0.5 py-1 pr-2 pl-3">
        {/* A long name gives way before a button has to go to a line of its own. */}
        <Tooltip text={legiblePath(path)}>
          <h2 className="min-w-16 flex-1 truncate text-control font-medium @lg:max-w-max @lg:min-w-0 @lg:flex-[1000_1_6rem]">
            {name}
          </h2>
        </Tooltip>
        {children}
      </div>
    </header>
  );
}

/**
 * Shows the legible form of the path but copies `path` itself, so what lands on the clipboard can
 * differ from what is read here.
 */
function PathButton({ path }: { path: string }) {
  async function copy(): Promise<void> {
    // The `try` also covers a page where `navigator.clipboard` is absent: reading `writeText` then
    // throws, and the reader gets the same message as for a refused write.
    try {
      await navigator.clipboard.writeText(path);
      toast.success("文件路径复制成功");
    } catch {
      toast.error("文件路径复制失败");
    }
  }
  return (
    <span className="hidden min-w-0 flex-1 @lg:flex">
      <Tooltip text={`${legiblePath(path)}（点击复制完整路径）`}>
        <button
          type="button"
          onClick={() => void copy()}
          className="min-w-0 rounded-sm px-1 text-caption text-muted-foreground hover:text-primary hover:underline"
        >
          <PathText>{legiblePath(path)}</PathText>
        </button>
      </Tooltip>
    </span>
  );
}
