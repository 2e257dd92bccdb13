import { desktopAPI } from "../../../lib/desktop-api";
import { StatusNotice } from "../../../ui/status-notice";
import { UnshownFile } from "../content/unavailable-file";
import { usePreviewContent } from "../content/use-preview-content";
import type { PreviewViewProps } from "../preview-view";

/** What is made of it takes many times as much memory. */
const largestModel = 256 * 1024 * 1024;

const formatOf = (filePath: string) => /\.(stl|ply|3mf|usd[acz]?)$/i.exec(filePath)?.[1]?.toLowerCase();

export const isModel = (filePath: string): boolean => formatOf(filePath) !== undefined;

/** A three-dimensional model, to be turned around. It is drawn by a page of its own. */
export function ModelView(props: PreviewViewProps) {
  const { filePath, revision, size } = props;
  const { value, failure, isLoading, reload } = usePreviewContent("三维模型", props, desktopAPI.resolveFilePath);
  if (size > largestModel) return <UnshownFile title="文件太大，不能在这里显示" {...props} />;
  if (failure) return <StatusNotice message={failure} onRetry={reload} />;
  if (!value) return !isLoading && <StatusNotice message="不能读取这个模型" onRetry={reload} />;
  return (
    <iframe
      src={`${value.url}?model=${formatOf(filePath)}&${encodeURIComponent(revision)}`}
      aria-label="三维模型"
      // Its origin is that of the file alone.
      sandbox="allow-scripts allow-same-origin"
      referrerPolicy="no-referrer"
      // Of the page's own scheme, or the browser would put white behind it.
      className="block size-full border-0 scheme-light"
    />
  );
}
