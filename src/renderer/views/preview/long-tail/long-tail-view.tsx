/*
 * Picks one of three views by the file's path: its own page, the office preview, or a document
 * that the host delivers as HTML. For the last, one effect makes a page reader on the scrolling
 * container, and a second, once that reader exists, resolves the address, draws the document and
 * opens the reader on it. Each outcome is stored with the name of its read, which tells an old
 * result from the wanted one.
 */
import { lazy, useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { StatusNotice } from "../../../ui/status-notice";
import { UnshownFile } from "../content/unavailable-file";
import { officeKindOf } from "../office/office-viewer";
import { hasOwnPage, OwnPageView } from "../own-page/own-page-view";
import { PaperTools } from "../paper-tools";
import { PreviewTools, type PreviewViewProps } from "../preview-view";
import { createPageReader, type PageReader, type PagesState } from "./page-reader";
import { showDocument } from "./show-document";

/**
 * `lazy` needs a default export, and this one is named. It suspends while loading, so a Suspense
 * boundary must stand above.
 */
const OfficePreview = lazy(async () => ({ default: (await import("../office/office-view")).OfficePreview }));

/** Older and rarer formats. */
export function LongTailView(props: PreviewViewProps) {
  if (hasOwnPage(props.filePath)) return <OwnPageView {...props} />;
  return officeKindOf(props.filePath) ? <OfficePreview {...props} /> : <ReadDocument {...props} />;
}

/** What the host can read out of a document. */
function ReadDocument({ filePath, access, revision }: PreviewViewProps) {
  // Holds the shadow tree that showDocument fills. It stays mounted on failure, merely hidden, so
  // that a retry can draw into it.
  const place = useRef<HTMLDivElement>(null);
  const container = useRef<HTMLDivElement>(null);
  const [reader, setReader] = useState<PageReader>();
  const [pages, setPages] = useState<PagesState>();
  const [attempt, setAttempt] = useState(0);
  const [outcome, setOutcome] = useState<{ of: string; failure?: string }>();
  // Names one read: revision `3` after two retries is `3 2`. Any change of it starts the second
  // effect again.
  const wanted = `${revision} ${attempt}`;

  useEffect(() => {
    const created = createPageReader(container.current!, setPages);
    setReader(created);
    // Can be handed over bare, as `end` doesn't use `this`.
    return created.end;
  }, []);
  useEffect(() => {
    if (!reader) return;
    const ending = new AbortController();
    async function open(pageReader: PageReader): Promise<void> {
      const found = await desktopAPI.resolveFilePath(filePath, access);
      if (!found) throw new Error("无法读取该文件（不在已授权目录内或文件不存在）");
      // Asked after each wait, because a newer read draws into the same element.
      if (!ending.signal.aborted) await showDocument(place.current!, found.url, ending.signal);
      // The pages are looked up in the shadow tree, so the document must be drawn first.
      if (!ending.signal.aborted) pageReader.open(place.current!);
    }
    // An aborted read may reject too; its outcome is dropped, so that a cancellation isn't shown
    // as a failure.
    open(reader).then(
      () => !ending.signal.aborted && setOutcome({ of: wanted }),
      (error: unknown) =>
        !ending.signal.aborted && setOutcome({ of: wanted, failure: failureText(error) || "文件预览失败" }),
    );
    return () => ending.abort();
  }, [reader, filePath, access, wanted]);

  // A failure of `1 0` no longer counts once `1 1` is wanted, so a retry shows the loading notice
  // in the same render, before the effect runs.
  const failure = outcome?.of === wanted ? outcome.failure : undefined;
  /** An earlier version stays in sight while the next one is read. */
  const hasNothingYet = !outcome || (outcome.failure !== undefined && failure === undefined);
  return (
    <div className="relative h-full">
      {reader && pages && failure === undefined && (
        <PreviewTools>
          <PaperTools
            {...pages}
            pages={{ ...pages, goTo: reader.goTo }}
            zoom={reader.zoom}
            fitWidth={reader.fitWidth}
          />
        </PreviewTools>
      )}
      {/* Documents are paper: their colours were chosen for white. */}
      <div
        ref={container}
        className="h-full overflow-auto bg-muted select-text"
        tabIndex={0}
        role="group"
        aria-label="正文"
      >
        <div ref={place} className="light-sample min-h-full bg-transparent" hidden={failure !== undefined} />
      </div>
      {hasNothingYet && (
        <div className="pointer-events-none absolute inset-0">
          <StatusNotice isLoading message="正在解析文件…" />
        </div>
      )}
      {failure !== undefined && (
        <div className="absolute inset-0 bg-card">
          <UnshownFile
            filePath={filePath}
            access={access}
            title="无法预览这个文件"
            reason={failure}
            onRetry={() => setAttempt(attempt + 1)}
          />
        </div>
      )}
    </div>
  );
}
