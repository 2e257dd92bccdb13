/*
 * Opens a slide deck in a scrolling viewer and returns the controls by which the preview works it.
 * The deck is loaded first, then its drawing method is replaced, and only then is the viewer built
 * on it. Paging, text search, scale and captured pictures share this one deck until destroy ends
 * them.
 */
import { PptxPresentation, PptxScrollViewer, type PptxTextRunInfo } from "@silurus/ooxml/pptx";
import { finderIn } from "../../find/view-text";
import type { DrawnRun } from "../drawn-blocks";
import { createDrawnText } from "../drawn-text";
import { finely, followLink, followPages, paper, scrollerIn, countDrawing, type OpenViewer } from "./common";
import { lend, loadingFor, withSpare } from "./loading";
import { pngOf } from "./png-of";

/** Wide enough to read small print, and far below what one picture may hold. */
const capturedWidth = 1600;
/** Decks are measured in these. */
const emuPerPixel = 9525;

export const openPptx: OpenViewer = async (container, bytes, { onScaleChange, onError, onVisiblePartChange }) => {
  const options = await loadingFor(bytes);
  const deck = await PptxPresentation.load(lend(bytes, options), options);
  const drawer = withSpare(
    deck,
    (deck) => deck.renderSlideToBitmap.bind(deck),
    () => PptxPresentation.load(bytes, { ...options, tiff: undefined }),
  );
  const drawing = countDrawing(drawer.draw);
  // Replaced on the deck itself, before the viewer gets it. Whatever draws through the deck from
  // here on is counted, captureSlide included.
  deck.renderSlideToBitmap = (index, options) => drawing.draw(index, finely(options));
  const viewer = PptxScrollViewer.fromPresentation(container, deck, {
    ...paper,
    errorPlaceholder: ({ slideNumber }) => ({ title: `第 ${slideNumber} 页已损坏，无法显示`, detail: null }),
    onScaleChange,
    onError,
    onHyperlinkClick: followLink(({ slideIndex }) => {
      // The first slide has index 0, so a test for truth would lose links to it.
      if (slideIndex !== undefined) slides.goTo(slideIndex);
    }),
  });
  const scroller = scrollerIn(container);
  const slides = followPages(
    scroller,
    {
      count: () => deck.slideCount,
      // Height at scale 1: a slide of 6858000 units is 720 pixels high.
      heightOf: () => deck.slideHeight / emuPerPixel,
      getScale: () => viewer.getScale(),
      scrollTo: (index, way) => viewer.scrollToSlide(index, way),
    },
    onVisiblePartChange,
  );
  const text = createDrawnText(container, {
    async count() {
      await deck.waitUntilLayoutComplete();
      return deck.slideCount;
    },
    runsOf: async (slide) => (await deck.collectSlideRuns(slide)).map((run) => drawnRun(run, slide)),
    show: (slide) => slides.goTo(slide),
    inSight: () => viewer.topVisibleSlide,
  });
  return {
    slideCount: deck.slideCount,
    scrollToSlide: slides.goTo,
    // Turning the bitmap into a PNG uses it up, so a new one is drawn for each call.
    captureSlide: async (index) => pngOf(await deck.renderSlideToBitmap(index, { width: capturedWidth, dpr: 1 })),
    getPart: slides.inSight,
    getScale: () => viewer.getScale(),
    setScale: (scale) => viewer.setScale(scale),
    zoom: (direction) => (direction === "in" ? viewer.zoomIn() : viewer.zoomOut()),
    fitWidth: () => viewer.fitWidth(),
    fitPage: () => viewer.fitPage(),
    getPlace: () => ({ left: scroller.scrollLeft, top: scroller.scrollTop }),
    returnTo: async (place) => scroller.scrollTo(place),
    whenDrawn: drawing.whenDrawn,
    finder: finderIn(text),
    destroy() {
      // From the user to the used: the text goes before the viewer, and the viewer before what
      // draws for it.
      text.end();
      viewer.destroy();
      drawer.destroy();
    },
  };
};

/**
 * Runs of one shape get the same block key, and those of a table one key per cell. Slide 0,
 * element 3, shape 7 gives "0 3 7"; its cell in row 1, column 2 gives "0 3 7 1 2", with "0 3 7 1"
 * as the key of the row.
 */
function drawnRun(run: PptxTextRunInfo, slide: number): DrawnRun {
  const { text, shapeId, elementIndex, tableCell, inShapeX: left, inShapeY: top, w: width, fontSize: letter } = run;
  const shape = `${slide} ${elementIndex} ${shapeId}`;
  return {
    text,
    block: tableCell ? `${shape} ${tableCell.row} ${tableCell.column}` : shape,
    cell: tableCell && { row: `${shape} ${tableCell.row}`, column: tableCell.column },
    place: { left, top, width, letter },
  };
}
