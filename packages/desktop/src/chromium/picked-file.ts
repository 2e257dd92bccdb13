import type { PageTarget } from "./page-arrivals";

/** Path of the file that the expression yields in the page. Pages themselves never learn it. */
export async function pathOfPickedFile({ browser, sessionId }: PageTarget, expression: string): Promise<string> {
  const session = browser.pipe.session(sessionId);
  const { result } = await session.send("Runtime.evaluate", { expression });
  if (!result.objectId) throw new Error("找不到这个文件");
  return (await session.send("DOM.getFileInfo", { objectId: result.objectId })).path;
}
