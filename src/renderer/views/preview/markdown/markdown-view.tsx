/*
 * Shows a Markdown file as a rendered page, in a rich editor or as source, with one edited text
 * behind all three. MarkdownView sets the contexts and lets TextContent supply the file;
 * MarkdownDocument keeps the edits and the mode, and mounts one view at a time. The views share
 * one reading place, so that a change of mode can keep the reader's position. For this the
 * rendered page matches its elements to lines of the whole file.
 */
import type { TextFile } from "@riziro/shared/messages";
import { splitFrontmatter } from "@riziro/shared/skills";
import { useAtom } from "jotai";
import { List } from "lucide-react";
import { useCallback, useEffectEvent, useLayoutEffect, useMemo, useRef, useState, type ReactNode } from "react";
import { BasePathsContext, PictureSessionContext } from "../../../attachments";
import { parentOf } from "../../../lib/paths";
import { createReadingPlace, drawnText, type ReadingPlace } from "../../../lib/reading-place";
import { MarkdownRichEditor } from "../../../markdown-editor";
import { DocumentToc } from "../../../ui/document-toc/document-toc";
import { documentTocOpenAtom } from "../../../ui/document-toc/toc-open";
import { IconButton } from "../../../ui/icon-button";
import { ScrollRegion } from "../../../ui/scroll-region";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { countLines } from "../diff/diff-limit";
import { writtenContent } from "../find/drawn-content";
import { finderIn } from "../find/view-text";
import {
  PreviewTools,
  usePreviewFinder,
  type MeantLine,
  type PreviewFinder,
  type PreviewViewProps,
} from "../preview-view";
import { EditingFrame } from "../text/editing-frame";
import { TextContent } from "../text/text-content";
import { TextEditor } from "../text/text-editor";
import { useEditedText } from "../text/use-edited-text";
import { MarkdownArticle } from "./markdown-article";

type Mode = "read" | "write" | "source";

/** No page has so many. What is longer was made by a program, and is shown as it is written. */
const mostLines = 50_000;

/** A Markdown file as a page, to read and to write on, or as it is written. */
export function MarkdownView(props: PreviewViewProps) {
  const { filePath, access } = props;
  // Memoized, because a new array at each render would be a new context value and draw its
  // consumers again.
  const basePaths = useMemo(() => [parentOf(filePath)], [filePath]);
  return (
    <PictureSessionContext value={access.sessionId}>
      <BasePathsContext value={basePaths}>
        <TextContent {...props}>
          {(file, saved) => <MarkdownDocument {...props} file={file} saved={saved} />}
        </TextContent>
      </BasePathsContext>
    </PictureSessionContext>
  );
}

interface MarkdownDocumentProps extends PreviewViewProps {
  file: TextFile;
  saved(text: string): void;
}

/**
 * The edits live here, above the views, so unsaved text outlasts a change of mode.
 */
function MarkdownDocument({ file, saved, ...props }: MarkdownDocumentProps) {
  const { filePath, access, isReadOnly, line, hasContents = true } = props;
  // Anything but a plain true counts as not writable, and `isReadOnly` overrules even that.
  const isWritable = file.isWritable === true && !isReadOnly;
  const edited = useEditedText(props, file, saved, isWritable);
  // Counts the file's content and not the edited text, so typing past the limit doesn't take the
  // editor away. 50,000 lines still make a page, 50,001 don't.
  const isPage = useMemo(() => countLines(file.content) <= mostLines, [file.content]);
  // Just the start: unsaved edits come before a line to go to, and a line before plain reading.
  const [{ mode: chosen, meantLine }, setShown] = useState<{ mode: Mode; meantLine?: MeantLine | undefined }>(
    edited.isDirty ? { mode: "write" } : line ? { mode: "source", meantLine: line } : { mode: "read" },
  );
  // The choice is overruled, not lost: it holds again when the file gets short enough.
  const mode = isPage ? chosen : "source";
  const [newestLine, setNewestLine] = useState(line);
  // Setting state while rendering makes React render again before it paints, so the old mode
  // doesn't flash up. `newestLine` ends the repetition. A line that goes away leaves the mode as
  // it is.
  if (line !== newestLine) {
    setNewestLine(line);
    if (line) setShown({ mode: "source", meantLine: line });
  }
  // Made once and kept as long as the document is mounted; a new one would forget the position.
  const [readingPlace] = useState(createReadingPlace);
  // A file above the limit offers the source alone, and one that can't be written lacks the
  // editor.
  const modes = [
    ...(isPage ? [{ value: "read" as const, label: "阅读" }] : []),
    ...(isPage && isWritable ? [{ value: "write" as const, label: "编辑" }] : []),
    { value: "source" as const, label: "源码" },
  ];
  // A mode chosen by hand drops the meant line, so a later return to the source doesn't lead there
  // again.
  return (
    <EditingFrame edited={edited}>
      <PreviewTools>
        <SegmentedChoice<Mode>
          aria-label="显示方式"
          value={mode}
          onChange={(mode) => setShown({ mode })}
          options={modes}
        />
      </PreviewTools>
      {mode === "read" && <ReadDocument text={edited.text} readingPlace={readingPlace} hasContents={hasContents} />}
      {mode === "write" && (
        <WrittenContent>
          <MarkdownRichEditor
            editing
            takesFocus
            label={`编辑 ${filePath}`}
            value={edited.text}
            readingPlace={readingPlace}
            fileAccess={access}
            onChange={edited.edit}
            onSave={edited.save}
          />
        </WrittenContent>
      )}
      {mode === "source" && (
        <TextEditor
          name={filePath}
          text={edited.text}
          basedOn={edited.basedOn}
          line={meantLine}
          readingPlace={readingPlace}
          isReadOnly={!isWritable}
          onChange={edited.edit}
        />
      )}
    </EditingFrame>
  );
}

/** An editor whose text can be searched. */
function WrittenContent({ children }: { children: ReactNode }) {
  const [finder, setFinder] = useState<PreviewFinder | null>(null);
  // React calls this with the element on mounting and with null on unmounting, so the finder lasts
  // as long as the element. It must stay the same function: a new one would be called at each
  // render, set state and cause the next render.
  const setPlace = useCallback(
    (place: HTMLDivElement | null) => setFinder(place && finderIn(writtenContent(place))),
    [],
  );
  usePreviewFinder(finder);
  return (
    <div ref={setPlace} className="h-full">
      {children}
    </div>
  );
}

interface ReadDocumentProps {
  text: string;
  readingPlace: ReadingPlace;
  hasContents: boolean;
}

function ReadDocument({ text, readingPlace, hasContents }: ReadDocumentProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const [isTocOpen, setIsTocOpen] = useAtom(documentTocOpenAtom);
  const { body } = splitFrontmatter(text);
  // An effect event sees the newest text without making the layout effect depend on it, so an edit
  // doesn't enter the reading place again.
  const readLines = useEffectEvent((region: HTMLElement) => {
    const lineCount = text.split("\n").length;
    const linesAbove = lineCount - body.split("\n").length;
    const lines = [...region.querySelectorAll<HTMLElement>("[data-source-line]")].map((element) => ({
      line: linesAbove + Number(element.dataset.sourceLine),
      element,
    }));
    return { lines, lineCount };
  });
  // Runs before the browser paints, so the reader doesn't see the page jump from its top. What
  // `enter` returns is the cleanup, run when this view goes away.
  useLayoutEffect(() => {
    const region = scroller.current!;
    return readingPlace.enter(drawnText(region, region.firstElementChild!, () => readLines(region)));
  }, [readingPlace]);
  // Takes three headings or more, each one to six `#` and a space at the start of a line.
  const hasToc = hasContents && (body.match(/^#{1,6} /gm)?.length ?? 0) > 2;
  // The contents column depends on the width of this container, not of the window, and stays
  // hidden in a narrow one.
  return (
    <div className="@container h-full">
      {hasToc && !isTocOpen && (
        <PreviewTools>
          <IconButton size="small" label="显示目录" icon={<List />} onClick={() => setIsTocOpen(true)} />
        </PreviewTools>
      )}
      <div className="flex h-full">
        {hasToc && isTocOpen && (
          <div className="hidden w-52 shrink-0 border-r border-border pl-2 @3xl:block">
            <DocumentToc containerRef={scroller} contentKey={body.slice(0, 100)} enabled onOpenChange={setIsTocOpen} />
          </div>
        )}
        <ScrollRegion
          ref={scroller}
          tabIndex={0}
          role="group"
          aria-label="正文"
          className="min-w-0 flex-1 -outline-offset-2"
        >
          {text.trim() ? (
            <MarkdownArticle text={text} />
          ) : (
            <p className="px-6 py-6 text-control text-muted-foreground">这个文件还没有内容</p>
          )}
        </ScrollRegion>
      </div>
    </div>
  );
}
