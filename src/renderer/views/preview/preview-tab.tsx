import { useAtomValue } from "jotai";
import { useCallback } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import type { TabRecord } from "../../state";
import { filePreviewStatesAtom, type FilePreviewState } from "../../state";
import { StatusNotice } from "../../ui/status-notice";

/** A file of an agent's session. */
export function PreviewTab({ tab }: { tab: TabRecord }) {
  const state = useAtomValue(filePreviewStatesAtom).get(tab.id);
  if (!state) return <StatusNotice message="预览状态已失效，请重新打开该文件" />;
  return <FileText key={state.filePath} sessionId={tab.sessionId} state={state} />;
}

function FileText({ sessionId, state: { filePath } }: { sessionId: string; state: FilePreviewState }) {
  const load = useCallback(() => desktopAPI.resolveAndReadFile(filePath, { sessionId }), [filePath, sessionId]);
  const { value, failure, isLoading } = useHostData("文件预览", load);
  if (failure) return <StatusNotice message={failure} />;
  if (!value) return !isLoading && <StatusNotice message="无法读取这个文件" />;
  return <pre className="h-full overflow-auto p-4 font-mono text-caption">{value.content}</pre>;
}
