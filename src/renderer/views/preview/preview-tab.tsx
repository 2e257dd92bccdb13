import { useAtomValue } from "jotai";
import { useState } from "react";
import { filePreviewStatesAtom, type TabRecord } from "../../state";
import { StatusNotice } from "../../ui/status-notice";
import { PreviewPanel } from "./preview-panel";
import { PreviewToolsPlace } from "./preview-view";

/** A file of an agent's session. */
export function PreviewTab({ tab }: { tab: TabRecord }) {
  const state = useAtomValue(filePreviewStatesAtom).get(tab.id);
  const [toolsPlace, setToolsPlace] = useState<HTMLElement | null>(null);
  if (!state) return <StatusNotice message="预览状态已失效，请重新打开该文件" />;
  return (
    <PreviewToolsPlace value={toolsPlace}>
      <div className="flex h-full flex-col">
        <header className="flex h-10 shrink-0 items-center gap-2 border-b border-border px-3 text-control">
          <span className="min-w-0 flex-1 truncate">{tab.title}</span>
          <div ref={setToolsPlace} className="flex items-center gap-1" />
        </header>
        <div className="min-h-0 flex-1">
          <PreviewPanel key={state.filePath} sessionId={tab.sessionId} state={state} />
        </div>
      </div>
    </PreviewToolsPlace>
  );
}
