import { DocxDocument, DocxScrollViewer } from "@silurus/ooxml/docx";
import { finding, followLink, loading, sheetsOfPaper, type OpenViewer } from "./common";

export const openDocx: OpenViewer = async (container, bytes, { onScaleChange, onError, onVisiblePartChange }) => {
  const document = await DocxDocument.load(bytes, { ...loading, progressiveLayout: true });
  const viewer = DocxScrollViewer.fromDocument(container, document, {
    ...sheetsOfPaper,
    onScaleChange,
    onError,
    onVisiblePageChange: onVisiblePartChange,
    onHyperlinkClick: followLink(({ ref }) => {
      const page = document.getBookmarkPage(ref);
      if (page !== undefined) viewer.scrollToPage(page);
    }),
  });
  return {
    get pageCount() {
      return viewer.pageCount;
    },
    scrollToPage: (index, way) => viewer.scrollToPage(index, way),
    getScale: () => viewer.getScale(),
    setScale: (scale) => viewer.setScale(scale),
    fitWidth: () => viewer.fitWidth(),
    fitPage: () => viewer.fitPage(),
    ...finding(viewer),
    destroy() {
      viewer.destroy();
      document.destroy();
    },
  };
};
