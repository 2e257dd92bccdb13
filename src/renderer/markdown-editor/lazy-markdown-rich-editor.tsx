import { lazy, Suspense } from "react";
import { StatusNotice } from "../ui/status-notice";
import type { MarkdownRichEditorProps } from "./markdown-rich-editor";

const Editor = lazy(async () => ({ default: (await import("./markdown-rich-editor")).MarkdownRichEditor }));

/** Markdown as a page to read or to write on. The editor is loaded when one is first shown. */
export function MarkdownRichEditor(props: MarkdownRichEditorProps) {
  return (
    <Suspense fallback={<StatusNotice isLoading message="正在打开编辑器…" />}>
      <Editor {...props} />
    </Suspense>
  );
}
