/*
 * Plays a film or a sound in one video element, from the URL that usePreviewContent yields. A
 * failure to get that URL shows a notice with a retry, while an error of the element itself puts
 * UnshownFile in its place. The revision ties the two together: it keys the element, ends its URL
 * and decides whether an earlier error still counts.
 */
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { OpeningNotice } from "../../../ui/opening-notice";
import { StatusNotice } from "../../../ui/status-notice";
import { UnshownFile } from "../content/unavailable-file";
import { usePreviewContent } from "../content/use-preview-content";
import type { PreviewViewProps } from "../preview-view";

/** A film or a sound. It is read as it plays, so its size does not matter. */
export function MediaView(props: PreviewViewProps) {
  const { filePath, access, revision } = props;
  const { value, failure, isLoading, reload } = usePreviewContent("影音", props, desktopAPI.resolveFilePath);
  // Holds the revision that failed instead of a flag, so a new revision is tried without any
  // reset.
  const [unplayed, setUnplayed] = useState<string>();
  if (failure) return <StatusNotice message={failure} onRetry={reload} />;
  if (!value) return isLoading ? <OpeningNotice /> : <StatusNotice message="不能读取这个文件" onRetry={reload} />;
  if (unplayed === revision) {
    const reason = "文件已损坏，或用了浏览器不支持的编码。";
    return <UnshownFile title="不能在这里播放" filePath={filePath} access={access} reason={reason} />;
  }
  return (
    <div className="flex h-full p-4">
      <video
        key={revision}
        controls
        preload="metadata"
        src={`${value.url}?${encodeURIComponent(revision)}`}
        aria-label={filePath}
        onError={() => setUnplayed(revision)}
        className="m-auto max-h-full min-h-14 max-w-full min-w-72 rounded-md"
      />
    </div>
  );
}
