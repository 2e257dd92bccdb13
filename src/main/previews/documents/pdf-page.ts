import { createRequire } from "node:module";
import { dirname } from "node:path";
import type { FileGrants } from "../grants";
import page from "./pdf-page.html?raw";

/** The address of a page that draws the PDF; undefined when it cannot be made. */
export async function preparePdfPage(grants: FileGrants, document: string): Promise<string | undefined> {
  try {
    const library = dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));
    return await grants.grantPage({ page, document, library });
  } catch (error) {
    console.warn("[file-preview] preparePdfPreview asset resolution failed:", error);
    return undefined;
  }
}
