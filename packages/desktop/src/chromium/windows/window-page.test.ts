/*
 * Checks the order of steps when the browser asks about a reload that the host has not begun
 * itself: refuse, wait for the page, then tell the host.
 */
import { expect, test, vi } from "vitest";
import type { DevToolsEvent } from "../../devtools";
import type { PageTarget } from "../browser/page-arrivals";
import { createWindowPage, type WindowPageOptions } from "./window-page";

test("a reload that the host takes over waits until the page has told the browser that it stays", async () => {
  // Stands for the page's answer to the evaluation that follows the refusal; while it is pending,
  // the host must hear nothing.
  const page = Promise.withResolvers<void>();
  const send = vi.fn((name: string) => (name === "Runtime.evaluate" ? page.promise : Promise.resolve()));
  const pipe = { session: () => ({ send, tell: () => {} }), onEvent: () => () => {} };
  const onLeaving = vi.fn();
  const { receive } = createWindowPage({ browser: { pipe }, targetId: "main" } as unknown as PageTarget, {
    ...({ address: "http://app/" } as WindowPageOptions),
    onLeaving,
  });

  // Has to come before the dialog, or the question would be taken for a close, which is passed on
  // without waiting for the page.
  const started = { frameId: "main", navigationType: "reload", url: "http://app/" };
  receive({ name: "Page.frameStartedNavigating", payload: started } as DevToolsEvent);
  receive({
    name: "Page.javascriptDialogOpening",
    payload: { type: "beforeunload", frameId: "main" },
  } as DevToolsEvent);
  await vi.waitFor(() => expect(send).toHaveBeenLastCalledWith("Runtime.evaluate", expect.anything()));
  expect(send).toHaveBeenCalledWith("Page.handleJavaScriptDialog", { accept: false });
  expect(onLeaving).not.toHaveBeenCalled();
  page.resolve();
  await vi.waitFor(() => expect(onLeaving).toHaveBeenCalledWith({ kind: "reload" }));
});
