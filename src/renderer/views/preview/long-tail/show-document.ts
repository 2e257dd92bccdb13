import DOMPurify from "dompurify";
import { isTooComplexInline } from "../../../attachments";
import { mostShapes, shapeCounter } from "../../../lib/count-shapes";
import look from "./document.css?inline";

/** Shows what the host has read out of a document. It stands in a shadow tree, so that neither style reaches the other. */
export async function showDocument(place: HTMLElement, address: string, signal: AbortSignal): Promise<void> {
  const response = await fetch(`${address}?reading`, { signal });
  const text = await response.text();
  if (!response.ok) throw new Error(response.status === 422 ? text : "无法读取这个文件");
  const root = place.shadowRoot ?? place.attachShadow({ mode: "open" });
  const style = document.createElement("style");
  style.textContent = look;
  const page = document.createElement("main");
  page.append(clean(text));
  root.replaceChildren(style, page);
}

/** Letters and web pages bring scripts, forms, and pictures that tell their sender who has read them. */
function clean(html: string): DocumentFragment {
  const fragment = DOMPurify.sanitize(html, {
    RETURN_DOM_FRAGMENT: true,
    FORBID_TAGS: ["style", "form", "input", "button", "textarea", "select", "iframe", "link", "base"],
    ADD_DATA_URI_TAGS: ["image"],
    ALLOW_DATA_ATTR: false,
  })!;
  for (const picture of fragment.querySelectorAll("img, image, source, video, audio")) {
    for (const name of ["src", "srcset", "href", "xlink:href", "poster"]) {
      if (picture.getAttribute(name)?.startsWith("data:") === false) picture.removeAttribute(name);
    }
    if (isTooComplexInline(picture.getAttribute("src") ?? "")) picture.removeAttribute("src");
  }
  const count = shapeCounter(fragment);
  for (const drawing of fragment.querySelectorAll("svg")) if (count(drawing) > mostShapes) drawing.remove();
  return fragment;
}
