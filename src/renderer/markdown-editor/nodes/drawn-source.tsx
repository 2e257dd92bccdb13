/*
 * Draws for a reader what a verbatim piece means: a formula, picture, piece of HTML or note. The
 * text is not passed in but read from the element that holds it, at the moment of drawing, and the
 * context of editing decides whether anything is drawn at all. Formulas and notes go through
 * Markdown, pictures through MediaFigure, and HTML is split into its text and its pictures.
 */
import type { FileAccess } from "@riziro/shared/messages";
import DOMPurify from "dompurify";
import { use, useMemo } from "react";
import { Markdown } from "../../timeline";
import type { VerbatimKind } from "../document/schema";
import { IsEditingContext } from "../is-editing";
import { MediaFigure } from "./media-figure";

interface DrawnSourceProps {
  kind: VerbatimKind;
  isInline: boolean;
  /** Holds the text. */
  source: HTMLElement;
  access: FileAccess | undefined;
}

/** What a piece of source means, for who reads. */
export function DrawnSource({ kind, isInline, source, access }: DrawnSourceProps) {
  const isEditing = use(IsEditingContext);
  // The change from writing to reading draws this again, and so picks up what has been typed into
  // the source meanwhile.
  const text = isEditing ? "" : source.textContent;
  if (!text) return null;
  switch (kind) {
    case "formula":
      return <Markdown>{text}</Markdown>;
    case "picture": {
      // An image like ![图](<a.png> "题") gives 图, a.png and 题. An address with a space in it does
      // not match, and then the source is shown as it stands.
      const [, alt, src = "", title = ""] = /^!\[([^\]]*)\]\(<?([^\s)>]+)>?(?:\s+["'(](.*)["')])?\)$/.exec(text) ?? [];
      return src ? <MediaFigure isFilm={false} alt={alt} src={src} title={title} access={access} /> : text;
    }
    case "html":
      if (isInline) return null;
      // A remark, or the end of what began before other blocks.
      if (!text.replace(/<!--[^]*?-->|<\/\w+>/g, "").trim()) return <span hidden />;
      return <HtmlText html={text} access={access} />;
    case "note":
      return isInline ? <sup>{text.replace(/^\[\^|\]$/g, "")}</sup> : <FootNote text={text} />;
    default:
      return null;
  }
}

function FootNote({ text }: { text: string }) {
  // For "[^1]: 甲" the name is 1 and the content 甲. Lines that follow lose four spaces of indent
  // below, or Markdown could take them for code.
  const [, name, content = text] = /^\[\^([^\]]+)\]:\s*([^]*)$/.exec(text) ?? [];
  return (
    <div className="flex gap-1.5">
      <span>{name}.</span>
      <div className="min-w-0">
        <Markdown>{content.replace(/\n {4}/g, "\n")}</Markdown>
      </div>
    </div>
  );
}

const textTags =
  "p div span center br b strong i em u s del ins mark sub sup kbd samp code pre h1 h2 h3 h4 h5 h6 ul ol li dl dt dd table thead tbody tr th td blockquote hr details summary";

/** The text of HTML in its form, and its pictures. Nothing in it runs, loads or leads anywhere by itself. */
function HtmlText({ html, access }: { html: string; access: FileAccess | undefined }) {
  const { text, pictures } = useMemo(() => {
    const clean = DOMPurify.sanitize(html, {
      ALLOWED_TAGS: textTags.split(" "),
      ALLOWED_ATTR: ["align", "colspan", "rowspan", "open"],
    });
    // Taken from the HTML as written, since img is not among the tags kept above. A document made
    // by DOMParser runs no scripts and loads no pictures.
    const images = new DOMParser().parseFromString(html, "text/html").querySelectorAll("img[src]");
    const value = (image: Element, name: string) => image.getAttribute(name) ?? "";
    // Tags around nothing, like an empty p that held only a picture, count as no text and leave no
    // empty box.
    return {
      text: /[^\s]/.test(clean.replace(/<[^>]*>/g, "")) ? clean : "",
      pictures: [...images].map((image) => ({ src: value(image, "src"), alt: value(image, "alt") })),
    };
  }, [html]);
  return (
    <>
      {pictures.map(({ src, alt }, place) => (
        <MediaFigure key={place} isFilm={false} src={src} alt={alt} title="" access={access} />
      ))}
      {text && <div dangerouslySetInnerHTML={{ __html: text }} />}
    </>
  );
}
