/** A page that Safari has kept, with its pictures. */
import { parseBuffer } from "bplist-parser";

interface Resource {
  WebResourceData: Buffer;
  WebResourceMIMEType: string;
  WebResourceURL: string;
}

export function webArchiveMarkup(bytes: Buffer): string {
  const [archive] = parseBuffer<{ WebMainResource: Resource; WebSubresources?: Resource[] }>(bytes);
  if (!archive) throw new Error("这个网页归档已损坏，无法显示");
  const page = archive.WebMainResource;
  // Keyed by the full address under which each picture was kept, with the picture itself as a data
  // address.
  const pictures = new Map(
    (archive.WebSubresources ?? [])
      .filter(({ WebResourceMIMEType: type }) => type.startsWith("image/"))
      .map((one) => [
        one.WebResourceURL,
        `data:${one.WebResourceMIMEType};base64,${one.WebResourceData.toString("base64")}`,
      ]),
  );
  return page.WebResourceData.toString("utf8").replace(/src="([^"]+)"/g, (whole, address: string) => {
    // Sources in the page may be relative, so they are resolved against the page's own address
    // before the lookup. What cannot be parsed or was not kept stays as written.
    const picture = pictures.get(URL.parse(address, page.WebResourceURL)?.href ?? "");
    return picture ? `src="${picture}"` : whole;
  });
}
