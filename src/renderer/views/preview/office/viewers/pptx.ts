import { PptxPresentation, PptxScrollViewer } from "@silurus/ooxml/pptx";
import { finding, followLink, loading, sheetsOfPaper, type OpenViewer } from "./common";
import { pngOf } from "./png-of";

/** Wide enough to read small print, and far below what one picture may hold. */
const capturedWidth = 1600;

export const openPptx: OpenViewer = async (container, bytes, { onScaleChange, onError, onVisiblePartChange }) => {
  const deck = await PptxPresentation.load(bytes, loading);
  const viewer = PptxScrollViewer.fromPresentation(container, deck, {
    ...sheetsOfPaper,
    onScaleChange,
    onError,
    onVisibleSlideChange: onVisiblePartChange,
    onHyperlinkClick: followLink(({ slideIndex }) => {
      if (slideIndex !== undefined) viewer.scrollToSlide(slideIndex);
    }),
  });
  return {
    slideCount: deck.slideCount,
    scrollToSlide: (index, way) => viewer.scrollToSlide(index, way),
    captureSlide: async (index) => pngOf(await deck.renderSlideToBitmap(index, { width: capturedWidth, dpr: 1 })),
    getScale: () => viewer.getScale(),
    setScale: (scale) => viewer.setScale(scale),
    fitWidth: () => viewer.fitWidth(),
    fitPage: () => viewer.fitPage(),
    ...finding(viewer),
    destroy() {
      viewer.destroy();
      deck.destroy();
    },
  };
};
