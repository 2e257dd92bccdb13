/*
 * Shows a PDF and follows its file. One effect creates a reader on the frame element and ends it
 * on unmount; another opens the file in that reader whenever the path, access, revision or attempt
 * changes. The reader answers through callbacks that set the page state, a password question or a
 * failure. A failure covers the frame before a question does, and a loading notice shows only when
 * there is neither and no page is counted yet.
 */
import { useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { toast } from "../../../lib/toast";
import { StatusNotice } from "../../../ui/status-notice";
import { UnshownFile } from "../content/unavailable-file";
import { PreviewTools, usePreviewFinder, type PreviewViewProps } from "../preview-view";
import { PasswordForm } from "./password-form";
import { createPdfReader, type OutlineEntry, type PdfReader, type PdfState } from "./pdf-reader";
import { PdfTools } from "./pdf-tools";

/** Its reader holds a document whole, and a damaged one twice while it looks for its pages. */
const largestDocument = 1024 * 1024 * 1024;

/** A PDF as browsers show it: pages one below the other, with text to select, links, and an outline when it has one. */
export function PdfView(props: PreviewViewProps) {
  // Decided before PdfPages is mounted, so no reader is created for such a file. One of exactly
  // the limit is still opened.
  if (props.size > largestDocument) return <UnshownFile title="文件太大，不能在这里显示" {...props} />;
  return <PdfPages {...props} />;
}

function PdfPages({ filePath, access, revision }: PreviewViewProps) {
  const frame = useRef<HTMLDivElement>(null);
  const [reader, setReader] = useState<PdfReader>();
  const [state, setState] = useState<PdfState>();
  const [outline, setOutline] = useState<readonly OutlineEntry[]>([]);
  const [failure, setFailure] = useState<string>();
  const [question, setQuestion] = useState<{ number: number; isRetry: boolean; answer(password: string): void }>();

  useEffect(() => {
    // The frame is rendered in every case, so the ref is filled when this effect runs.
    const created = createPdfReader(frame.current!, {
      changed: setState,
      stopped: () => setFailure("页面一直没有画出来"),
      // Questions are numbered 1, 2, 3 until the document opens. The number is the form's key, so
      // each one brings an empty form that can be sent.
      askPassword: (isRetry, answer) =>
        setQuestion((before) => ({ number: (before?.number ?? 0) + 1, isRetry, answer })),
      openAddress: (address) =>
        void desktopAPI
          .openExternal(address)
          .catch((error: unknown) => toast.error("没能打开链接", { description: failureText(error) })),
    });
    setReader(created);
    return () => void created.end();
  }, []);

  usePreviewFinder(reader?.finder ?? null);

  // Its value means nothing; a change of it makes the effect below open the file again.
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    if (!reader || !revision) return;
    let isCurrent = true;
    async function open(opened: PdfReader): Promise<void> {
      const found = await desktopAPI.resolveFilePath(filePath, access);
      if (!found) throw new Error("PDF 预览加载失败，请重试");
      await opened.open(found.url);
      const entries = await opened.outline();
      // A newer run may have started during the waits, and its outline must not be replaced by
      // this older one.
      if (!isCurrent) return;
      setQuestion(undefined);
      setFailure(undefined);
      setOutline(entries);
    }
    // The failure of a run that has been replaced is dropped too.
    open(reader).catch((error: unknown) => isCurrent && setFailure(sentenceFor(error)));
    return () => void (isCurrent = false);
  }, [reader, filePath, access, revision, attempt]);

  // The frame stays mounted beneath the notices, because the reader is bound to that element for
  // its whole life.
  return (
    <div className="relative h-full bg-muted">
      {reader && state && (
        <PreviewTools>
          <PdfTools reader={reader} state={state} outline={outline} />
        </PreviewTools>
      )}
      <div
        ref={frame}
        className="absolute isolate inset-0 overflow-auto py-3 outline-none select-text"
        tabIndex={0}
        role="group"
        aria-label="正文"
      >
        <div className="pdfViewer" />
      </div>
      {failure ? (
        <div className="absolute inset-0 bg-card">
          <StatusNotice message={failure} onRetry={() => setAttempt(attempt + 1)} retryLabel="重新加载" />
        </div>
      ) : question ? (
        <PasswordForm key={question.number} isRetry={question.isRetry} answer={question.answer} />
      ) : (
        !state?.pageCount && <StatusNotice isLoading message="正在打开 PDF…" />
      )}
    </div>
  );
}

/**
 * Only a damaged document gets a sentence of its own. A thrown value that is no Error has no name
 * to compare and goes to failureText like the rest.
 */
function sentenceFor(error: unknown): string {
  const name = error instanceof Error ? error.name : "";
  if (name === "InvalidPDFException") return "这个 PDF 已损坏，无法显示";
  return failureText(error);
}
