import { useCallback } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import { StatusNotice } from "../../../ui/status-notice";
import type { PreviewViewProps } from "../preview-view";

export function ImageView({ filePath, access, revision }: PreviewViewProps) {
  const load = useCallback(() => desktopAPI.resolveFilePath(filePath, access), [filePath, access]);
  const { value, failure, isLoading } = useHostData("图片预览", load);
  if (failure) return <StatusNotice message={failure} />;
  if (!value) return !isLoading && <StatusNotice message="无法读取这张图片" />;
  return (
    <div className="grid h-full place-items-center overflow-auto p-4">
      <img key={revision} src={`${value.url}?${revision}`} alt="" className="max-h-full max-w-full object-contain" />
    </div>
  );
}
