import { followPageColors } from "./page-colors";

/** Browsers draw the title bar of a window in this colour: that of a skin, or the page's own ground. */
export function colorTitleBar(skinColor: string | undefined): () => void {
  const mark = document.querySelector<HTMLMetaElement>("meta[name=theme-color]") ?? document.createElement("meta");
  mark.name = "theme-color";
  document.head.append(mark);
  const show = () => {
    const color = skinColor ?? getComputedStyle(document.body).backgroundColor;
    if (mark.content !== color) mark.content = color;
  };
  show();
  return followPageColors(show);
}
