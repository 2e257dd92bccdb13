import type { DevToolsSession } from "../../devtools";

/** The browser runs foreign content in a process of its own, which has a session of its own. */
export const attachToFrames = (page: DevToolsSession): void =>
  page.tell("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: "iframe" }, { exclude: true }],
  });

/**
 * Browsers tell a page nothing when a frame in it has lost its process, and show a picture of theirs there. Its element
 * gets the event "crash".
 */
export function tellOfCrash(page: DevToolsSession, frameId: string): void {
  const tell = async () => {
    const { backendNodeId } = await page.send("DOM.getFrameOwner", { frameId });
    const { object } = await page.send("DOM.resolveNode", { backendNodeId });
    await page.send("Runtime.callFunctionOn", {
      ...(object.objectId !== undefined && { objectId: object.objectId }),
      functionDeclaration: `function () { this.dispatchEvent(new Event("crash")); }`,
    });
  };
  tell().catch(() => {}); // The page or the frame has gone too.
}
