/** Photographs of phones, scans and layouts: pictures that neither browsers nor models open, drawn as ones that they do. */
import { randomUUID } from "node:crypto";
import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { DocumentReader } from "@riziro/documents";
import { ensurePrivateFolder, temporaryFolder } from "@riziro/storage/files";

/** A `data:` address. Of several pages the first is drawn. */
export async function drawPicture(
  documents: Pick<DocumentReader, "preview">,
  filename: string,
  bytes: Uint8Array,
): Promise<string> {
  const ending = /\.(psd|psb|tiff?|hei[cf]|jxl)$/i.exec(filename)?.[0];
  if (!ending) throw new Error("这种图片无法转换");
  const folder = temporaryFolder("riziro-drawn");
  ensurePrivateFolder(folder);
  const copy = join(folder, `${randomUUID()}${ending}`);
  try {
    await writeFile(copy, bytes, { mode: 0o600 });
    const { html } = await documents.preview(copy);
    const drawn = /<img[^>]* src="(data:image\/[a-z]+;base64,[^"]+)"/.exec(html)?.[1];
    if (!drawn) throw new Error("图片里没有可以显示的内容");
    return drawn;
  } finally {
    await rm(copy, { force: true });
  }
}
