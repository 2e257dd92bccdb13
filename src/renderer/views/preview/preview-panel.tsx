import { getPreviewCapability } from "@riziro/shared/preview";
import { Suspense, useCallback, useEffect, useMemo } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import type { FilePreviewState } from "../../state";
import { useFilesVersion } from "../../state/files/files-version";
import { StatusNotice } from "../../ui/status-notice";
import { previewViews } from "./preview-views";

/** A file in the form that suits its kind. It follows what happens to the file. */
export function PreviewPanel({ sessionId, state }: { sessionId: string; state: FilePreviewState }) {
  const { filePath, basePaths, readOnly } = state;
  const access = useMemo(
    () => ({ sessionId, ...(basePaths && { candidateBasePaths: [...basePaths] }) }),
    [sessionId, basePaths],
  );
  const version = useFilesVersion();
  const load = useCallback(() => desktopAPI.describePath(filePath, access), [filePath, access]);
  const { value: found, failure, reload } = useHostData("文件预览", load);
  useEffect(() => {
    if (version > 0) reload();
  }, [version, reload]);

  if (failure) return <StatusNotice message={failure} onRetry={reload} />;
  if (!found) return null;
  if (found.kind !== "file") return <StatusNotice message="无法预览这个文件" />;
  const View = previewViews[getPreviewCapability(filePath).human];
  if (!View) return <StatusNotice message="这种文件还不能预览" />;
  const { revision, size } = found;
  return (
    <Suspense>
      <View filePath={filePath} access={access} revision={revision} size={size} isReadOnly={readOnly} />
    </Suspense>
  );
}
