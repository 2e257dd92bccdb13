import type { Editor } from "@tiptap/core";
import { SCREENSHOT_LIMITS } from "@riziro/shared/limits";

/** Everything that the host needs to draw the document as it looks here. */
interface PreparedScreenshot {
  html: string;
  width: number;
  css: string;
  themeClass: string;
}

/** Room to write in and buttons are no part of the picture, except for those that show a picture themselves. */
const wholeDocument = `[data-riziro-screenshot-root]{padding:0!important}
[data-riziro-screenshot-root] button:not(:has(img)){display:none!important}`;

/** On some systems the page has its own, for which the root of the picture has no mark. */
const typeface = () =>
  `:root{--sans:${getComputedStyle(document.documentElement).getPropertyValue("--sans")}!important}`;

export async function prepareEditorScreenshot(editor: Editor): Promise<PreparedScreenshot> {
  const shown = editor.view.dom;
  if (shown.querySelectorAll("*").length > SCREENSHOT_LIMITS.MAX_ELEMENTS) {
    throw new Error("文档结构过于复杂，请缩短内容后重试");
  }
  // Pictures are made as small as they are shown.
  const { length } = shown.outerHTML.replace(/"data:image\/[^"]*"/g, "");
  if (length > SCREENSHOT_LIMITS.MAX_RAW_HTML_BYTES) throw new Error("文档过大，请缩短内容后重试");

  const copy = shown.cloneNode(true) as HTMLElement;
  const copied = [...copy.querySelectorAll<HTMLElement>("*")];
  for (const [place, element] of [...shown.querySelectorAll("*")].entries()) keepState(element, copied[place]!);
  for (const element of [copy, ...copied]) {
    element.removeAttribute("contenteditable");
    element.removeAttribute("spellcheck");
  }
  const pictures = [...copy.querySelectorAll("img")];
  // One after the other: a photo takes much memory while it is drawn.
  for (const picture of pictures) await holdPicture(picture, roomForPictures / pictures.length);

  const { paddingLeft, paddingRight } = getComputedStyle(shown);
  const room = parseFloat(paddingLeft) + parseFloat(paddingRight);
  const drawn = Math.ceil(shown.getBoundingClientRect().width - room) || 960;
  const width = Math.min(Math.max(drawn, SCREENSHOT_LIMITS.MIN_WIDTH), SCREENSHOT_LIMITS.MAX_WIDTH);
  Object.assign(copy.style, { width: `${width}px`, height: "auto", maxHeight: "none", overflow: "visible" });
  copy.dataset.riziroScreenshotRoot = "true";
  return {
    html: copy.outerHTML,
    width,
    css: stylesOfPage() + typeface() + wholeDocument,
    themeClass: document.documentElement.className,
  };
}

/** A copy has neither what was ticked and typed, nor the drawing of a diagram, nor what a film shows. */
function keepState(element: Element, copy: HTMLElement): void {
  if (element instanceof HTMLInputElement) {
    copy.toggleAttribute("checked", element.checked);
    copy.setAttribute("value", element.value);
  }
  if (element instanceof HTMLVideoElement) {
    const src = stillOf(element);
    const { offsetWidth, offsetHeight, className } = element;
    if (src) copy.replaceWith(Object.assign(new Image(offsetWidth, offsetHeight), { src, className }));
  }
  const drawing = element.shadowRoot?.querySelector("svg");
  if (drawing) copy.append(drawing.cloneNode(true));
}

/** Undefined for a film that could not be loaded, or comes from elsewhere: what that shows may not be read. */
function stillOf(film: HTMLVideoElement): string | undefined {
  if (film.videoWidth === 0) return undefined;
  const still = document.createElement("canvas");
  still.width = film.videoWidth;
  still.height = film.videoHeight;
  try {
    still.getContext("2d")?.drawImage(film, 0, 0);
    return still.toDataURL("image/jpeg", 0.9);
  } catch {
    return undefined;
  }
}

/** In letters. The text and the styles of the page need the rest. */
const roomForPictures = SCREENSHOT_LIMITS.MAX_HTML_BYTES * 0.6;

/** The host draws the picture in another browser, which may not ask for the person's files. */
async function holdPicture(picture: HTMLImageElement, room: number): Promise<void> {
  const isInline = picture.src.startsWith("data:");
  if (isInline ? picture.src.length <= room : !/^https?:/.test(picture.src)) return;
  if (!isInline) picture.src = await inlineAddressOf(await (await fetch(picture.src)).blob());
  if (picture.src.length > room) picture.src = await smallerPicture(picture, room);
}

/** As large as the document shows it on a fine screen, and smaller where there are many. */
async function smallerPicture(picture: HTMLImageElement, room: number): Promise<string> {
  await picture.decode();
  const { naturalWidth, naturalHeight } = picture;
  const canvas = document.createElement("canvas");
  let address = picture.src;
  for (let width = Math.min(naturalWidth, 2 * SCREENSHOT_LIMITS.MAX_WIDTH); address.length > room; width *= 0.7) {
    if (width < 100) throw new Error("图片太多，请缩短内容后重试");
    canvas.width = width;
    canvas.height = (canvas.width * naturalHeight) / naturalWidth;
    canvas.getContext("2d")!.drawImage(picture, 0, 0, canvas.width, canvas.height);
    address = canvas.toDataURL("image/webp", 0.9);
  }
  return address;
}

const inlineAddressOf = (bytes: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error ?? new Error("读取图片失败"));
    reader.readAsDataURL(bytes);
  });

function stylesOfPage(): string {
  return [...document.styleSheets, ...document.adoptedStyleSheets]
    .flatMap((sheet) => {
      try {
        return [...sheet.cssRules].map(({ cssText }) => cssText);
      } catch {
        return []; // It comes from elsewhere.
      }
    })
    .join("\n");
}
