/*
 * Loads a Word document, puts it into a scrolling viewer and wraps both as the `OfficeViewer` that
 * the view works with. Each page drawn through `renderPageToBitmap` is counted, given a time limit
 * and, where a TIFF picture fails, drawn by a spare copy. Layout goes on after opening, so
 * whatever needs the last page waits for `waitUntilLayoutComplete`. Search reads its text from the
 * document's runs and comments, not from the elements on view.
 */
import {
  DocxDocument,
  DocxScrollViewer,
  resolveRevisionAnchorRuns,
  type DocxTextRunInfo,
  type ResolvedDocxCommentThread,
} from "@silurus/ooxml/docx";
import { finderIn } from "../../find/view-text";
import type { DrawnRun } from "../drawn-blocks";
import { createDrawnText } from "../drawn-text";
import { withMendedBody } from "./mended-body";
import { finely, followLink, followPages, paper, scrollerIn, widthFor, countDrawing, type OpenViewer } from "./common";
import { lend, loadingFor, withSpare } from "./loading";

/**
 * 72 points and 96 pixels make an inch: a page 612 points wide takes 816 pixels.
 */
const pixels = (points: number) => (points * 96) / 72;

/** What comments take beside a page, at full size. */
const commentsWidth = 292;
/** Below this, text can hardly be read: then comments lie beside the view, and only their marks in it. */
const leastFit = 0.7;

export const openDocx: OpenViewer = async (container, given, { onScaleChange, onError, onVisiblePartChange }) => {
  const bytes = withMendedBody(given);
  // What the other side proposes is not agreed yet: without marks it would read as if it were.
  const options = { ...(await loadingFor(bytes)), showTrackedChanges: true };
  const document = await DocxDocument.load(lend(bytes, options), { ...options, progressiveLayout: true });
  // No viewer owns the document yet, so it has to be destroyed here before the error leaves.
  if (document.partFailures.length > 0) {
    document.destroy();
    throw new Error("文件已损坏，正文无法读取");
  }
  // Binds the document's own method now, before it is replaced below. Bound later, the replacement
  // would call itself without end.
  const drawer = withSpare(
    document,
    (document) => document.renderPageToBitmap.bind(document),
    () => DocxDocument.load(bytes, { ...options, tiff: undefined }),
  );
  const drawing = countDrawing(drawer.draw);
  document.renderPageToBitmap = (index, options) => drawing.draw(index, finely(options));
  // The viewer's callbacks need `pages`, and `pages` needs the viewer. Until it is set, the index
  // that the viewer reports is passed on.
  let pages: ReturnType<typeof followPages> | undefined;
  const viewer = DocxScrollViewer.fromDocument(container, document, {
    ...paper,
    comments: true,
    onScaleChange,
    onError,
    // More pages may have been laid out.
    onVisiblePageChange: (index, count) => onVisiblePartChange(pages?.inSight() ?? index, count),
    onHyperlinkClick: followLink(({ ref }) => {
      const page = document.getBookmarkPage(ref);
      if (page !== undefined) pages?.goTo(page);
    }),
  });
  const scroller = scrollerIn(container);
  const { inSight, goTo } = (pages = followPages(
    scroller,
    {
      count: () => viewer.pageCount,
      heightOf: (page) => pixels(document.pageSize(page).heightPt),
      getScale: () => viewer.getScale(),
      scrollTo: (page, way) => viewer.scrollToPage(page, way),
    },
    onVisiblePartChange,
  ));
  const text = createDrawnText(container, {
    // Waits for the whole layout, or a search would miss pages that are not laid out yet.
    async count() {
      await viewer.waitUntilLayoutComplete();
      return viewer.pageCount;
    },
    async runsOf(page) {
      const options = { width: pixels(document.pageSize(page).widthPt), showTrackedChanges: true };
      const runs = await document.collectPageRuns(page, options);
      // Holds the run objects themselves, so the ranges must be resolved against the same `runs`
      // that are mapped below.
      const crossedOut = new Set(
        document
          .revisionAnchorRanges()
          .filter(({ revisionIndex }) => leaves.has(document.revisions[revisionIndex]?.kind ?? ""))
          .flatMap((range) => resolveRevisionAnchorRuns(range, runs)),
      );
      const threads = document.comments.length > 0 ? await document.getCommentThreads(page, options) : [];
      return [...runs.map((run) => drawnRun(run, crossedOut.has(run))), ...threads.flatMap(remarksOf)];
    },
    show: (page) => goTo(page),
    inSight: () => viewer.topVisiblePage,
  });
  return {
    get pageCount() {
      return viewer.pageCount;
    },
    scrollToPage: goTo,
    getPart: inSight,
    getScale: () => viewer.getScale(),
    setScale: (scale) => viewer.setScale(scale),
    zoom: (direction) => (direction === "in" ? viewer.zoomIn() : viewer.zoomOut()),
    // The page in sight: one wide table at the end would make all others too small to read.
    fitWidth() {
      // With 1000 pixels of room and a page of 816, comments fit at 1000 / 1108, about 0.9, and
      // are counted in. With 700 that would be 0.63, below `leastFit`, so the page alone fills the
      // width at 0.86.
      const [room, page] = [widthFor(scroller), pixels(document.pageSize(viewer.topVisiblePage).widthPt)];
      const withComments = room / (page + commentsWidth);
      viewer.setScale(document.comments.length > 0 && withComments >= leastFit ? withComments : room / page);
    },
    fitPage: () => viewer.fitPage(),
    ...(document.comments.length > 0 && {
      turnToComments() {
        const isThere = scroller.scrollLeft > 0;
        scroller.scrollTo({ left: isThere ? 0 : scroller.scrollWidth, behavior: "smooth" });
      },
    }),
    getPlace: () => ({ left: scroller.scrollLeft, top: scroller.scrollTop }),
    async returnTo(place) {
      // A place further down than what is laid out so far would be cut short by the scroller.
      if (place.top > scroller.scrollHeight - scroller.clientHeight) await viewer.waitUntilLayoutComplete();
      scroller.scrollTo(place);
    },
    whenLaidOut: () => viewer.waitUntilLayoutComplete(),
    whenDrawn: drawing.whenDrawn,
    finder: finderIn(text),
    // The viewer goes before the document it draws from; `drawer` destroys that document and its
    // spare, if one was loaded.
    destroy() {
      text.end();
      viewer.destroy();
      drawer.destroy();
    },
  };
};

/** Kinds of changes that take their text away. */
const leaves: ReadonlySet<string> = new Set(["deletion", "moveFrom"]);

/**
 * The root is message 0 and replies follow from 1. Each message is a block of its own.
 */
const remarksOf = ({ root, replies }: ResolvedDocxCommentThread): DrawnRun[] =>
  [root, ...replies].map(({ id, text, paragraphs = [text] }, message) => {
    return { text: paragraphs.join("\n"), block: `remark ${id}`, isAside: true, remark: { thread: root.id, message } };
  });

/** Without the hyphen that only stands where a line has ended. */
function drawnRun(run: DocxTextRunInfo, isCrossedOut: boolean): DrawnRun | null {
  // A path of more than three steps lies in a table: [4, 1, 2, 0] gives row 1 of table 4, column
  // 2. Crossed-out text gets another block than the rest of its paragraph, so the two are never
  // joined. Transformed runs have no `place`.
  const { text, source, optionalHyphenGlyph, transform, x: left, y: top, w: width, fontSize: letter } = run;
  if (optionalHyphenGlyph) return null;
  const { story = "", storyInstance = "", path = [] } = source ?? {};
  const [table, row, column] = path;
  return {
    text,
    block: [story, storyInstance, ...path, isCrossedOut].join(" "),
    cell: path.length > 3 ? { row: `${story} ${storyInstance} ${table} ${row}`, column: column! } : undefined,
    isAside: isCrossedOut || story === "header" || story === "footer",
    place: transform ? undefined : { left, top, width, letter },
  };
}
