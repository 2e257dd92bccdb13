/** An EPUB's chapters, one after the other, with their pictures. The book's own type and colours stay behind. */
import { posix } from "node:path";
import type { Archive } from "../office/archive";
import { pictureAddress } from "./markup";

/**
 * The container names the package file, which is walked once: its items fill the map of files, and
 * its itemrefs look their paths up there. So items must come before itemrefs, whose order is that
 * of the chapters.
 */
export function bookMarkup(archive: Archive): string {
  let packagePath = "";
  archive.walk("META-INF/container.xml", {
    open: (name, attributes) => name === "rootfile" && (packagePath ||= attributes["full-path"] ?? ""),
  });
  const folder = posix.dirname(packagePath);
  const files = new Map<string | undefined, string>();
  const chapters: string[] = [];
  archive.walk(packagePath, {
    open(name, { id, href, idref }) {
      // Addresses are percent-encoded and count from the package's folder: in OEBPS/book.opf,
      // text/a%20b.xhtml becomes OEBPS/text/a b.xhtml.
      if (name === "item" && href) files.set(id, posix.join(folder, decodeURIComponent(href)));
      else if (name === "itemref") chapters.push(files.get(idref) ?? "");
    },
  });
  const shown = chapters.filter((chapter) => archive.has(chapter)).map((chapter) => chapterMarkup(archive, chapter));
  if (shown.length === 0) throw new Error("这本电子书没有可显示的内容");
  return shown.join("<hr>");
}

function chapterMarkup(archive: Archive, chapter: string): string {
  const source = archive.readText(chapter);
  const body = /<body[^>]*>([\s\S]*)<\/body>/i.exec(source)?.[1] ?? source;
  const folder = posix.dirname(chapter);
  return body
    .replace(/<a\s+(id|name)="([^"]*)"\s*\/>/gi, "")
    .replace(/\s(src|xlink:href|href)="([^"#:]+)(#[^"]*)?"/gi, (_, name: string, path: string) => {
      // Links to other files lose their href; src and xlink:href become the picture itself, or go
      // as well if it can't be drawn. Addresses with a colon and bare #places don't match and
      // stay.
      const bytes = name === "href" ? undefined : archive.readBytes(posix.join(folder, decodeURIComponent(path)));
      const address = bytes && pictureAddress(bytes);
      return address ? ` ${name}="${address}"` : "";
    });
}
