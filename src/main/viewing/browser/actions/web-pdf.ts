/** A PDF of the web. The browser draws it by itself, in a page that has neither elements nor words. */
import type { LivePage } from "../page/live-page";

const FETCH_LIMIT_MS = 60_000;

interface Shown {
  page: LivePage;
  signal: AbortSignal;
}

export const showsPdf = async ({ page, signal }: Shown): Promise<boolean> =>
  (await page.visit(page.mainFrame, signal)("contentType")) === "application/pdf";

/** As the browser has it: nothing is asked of the site again. */
export async function pdfIn({ page, signal }: Shown): Promise<Buffer> {
  const { send } = page.commands({ signal, ms: FETCH_LIMIT_MS });
  const { frame } = (await send("Page.getFrameTree")).frameTree;
  const { content, base64Encoded } = await send("Page.getResourceContent", { frameId: frame.id, url: frame.url });
  return Buffer.from(content, base64Encoded ? "base64" : "latin1");
}
