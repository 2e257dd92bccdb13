import { XlsxViewer } from "@silurus/ooxml/xlsx";
import { finding, followLink, loading, type OpenViewer } from "./common";

export const openXlsx: OpenViewer = async (container, bytes, { onScaleChange, onError, onVisiblePartChange }) => {
  const viewer = new XlsxViewer(container, {
    ...loading,
    showZoomSlider: false,
    zoomMin: 0.1,
    zoomMax: 8,
    onScaleChange,
    onError,
    onSheetChange: onVisiblePartChange,
    onHyperlinkClick: followLink(({ ref }) => void viewer.scrollToCell(ref).catch(onError)),
  });
  try {
    await viewer.load(bytes);
  } catch (error) {
    viewer.destroy();
    throw error;
  }
  return {
    sheetCount: viewer.sheetCount,
    goToSheet: (index) => viewer.goToSheet(index),
    getScale: () => viewer.getScale(),
    setScale: (scale) => viewer.setScale(scale),
    fitWidth: () => viewer.fitWidth(),
    fitPage: () => viewer.fitPage(),
    ...finding(viewer),
    destroy: () => viewer.destroy(),
  };
};
