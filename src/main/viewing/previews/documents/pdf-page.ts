import type { FileGrants } from "../grants";
import page from "./pdf-page.html?raw";

/** The address of a page that draws the PDF; undefined when it cannot be made. */
export async function preparePdfPage(grants: FileGrants, document: string): Promise<string | undefined> {
  try {
    return await grants.grantPage({ page, document });
  } catch (error) {
    console.warn("[file-preview] preparePdfPreview asset resolution failed:", error);
    return undefined;
  }
}
