import { useCallback } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import { StatusNotice } from "../../../ui/status-notice";
import type { PreviewViewProps } from "../preview-view";

export function TextView({ filePath, access, revision }: PreviewViewProps) {
  const load = useCallback(
    () => (revision ? desktopAPI.resolveAndReadFile(filePath, access) : Promise.resolve(null)),
    [filePath, access, revision],
  );
  const { value, failure, isLoading } = useHostData("文件预览", load);
  if (failure) return <StatusNotice message={failure} />;
  if (!value) return !isLoading && <StatusNotice message="无法读取这个文件" />;
  return <pre className="h-full overflow-auto p-4 font-mono text-caption select-text">{value.content}</pre>;
}
