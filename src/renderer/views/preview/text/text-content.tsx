/*
 * Reads a file and hands its text to a render function, or draws a notice instead. Failure,
 * loading and left-out content are dealt with first, so `children` is called only with a file
 * whose text was not omitted.
 */
import type { TextFile } from "@riziro/shared/messages";
import type { ReactNode } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { OpeningNotice } from "../../../ui/opening-notice";
import { StatusNotice } from "../../../ui/status-notice";
import { UnshownFile } from "../content/unavailable-file";
import { usePreviewContent } from "../content/use-preview-content";
import type { PreviewViewProps } from "../preview-view";

interface TextContentProps extends PreviewViewProps {
  /**
   * `saved` takes the text that has just been written.
   */
  children(file: TextFile, saved: (text: string) => void): ReactNode;
}

/** Reads the text of a file, or says why it cannot be shown as one. */
export function TextContent({ children, ...props }: TextContentProps) {
  const { filePath, access } = props;
  const { value, failure, isLoading, reload, show } = usePreviewContent("文本", props, desktopAPI.resolveAndReadFile);
  if (failure) return <StatusNotice message={failure} onRetry={reload} />;
  if (!value) return isLoading ? <OpeningNotice /> : <StatusNotice message="不能读取这个文件" onRetry={reload} />;
  const file = { filePath, access };
  // Must be asked before the general case below, which calls every other reason a matter of size.
  if (value.omitted === "binary") return <UnshownFile title="这个文件的内容不是文本，不能在这里显示" {...file} />;
  if (value.omitted) return <UnshownFile title="文件太大，不能在这里显示" {...file} />;
  // Only the content is exchanged; the other fields, such as `isWritable`, stay as they were read.
  return children(value, (content) => show({ ...value, content }));
}
