/*
 * Drives the hidden preview page through an in-memory desktop, so no real window takes part. Each
 * test hands `start` a script for the page, which runs whenever a render task arrives and answers
 * with calls and notices under that task's id. The tests then look at how `render` settles and
 * which pages are still open. Timeouts are faked, so the idle and render limits pass only when a
 * test moves the clock.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import type { AgentPreviewTask } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createPreviewPage } from "./preview-page";

// Just these two functions are faked; other clocks and schedulers, such as Date and setImmediate,
// stay real.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

const task = { fileName: "a.html", kind: "html", scope: "overview" as const, sourceUrl: "riziro-file://a/" };

/** `play` is what the hidden page does with a task. */
function start(play: (page: MemoryPage, task: AgentPreviewTask) => unknown) {
  const desktop = createMemoryDesktop();
  const previewPage = createPreviewPage(desktop);
  previewPage.registerHandlers(desktop.messages);
  desktop.hiddenPages.draw(() => Buffer.from("picture"));
  desktop.hiddenPages.onOpened(({ page }) => {
    page.on("agent-preview:render", (task) => void play(page, task));
    // Ready is told only after the render handler is in place, because a waiting `render` sends
    // its task as soon as it hears this.
    page.notify("agent-preview:ready");
  });
  return { pages: desktop.hiddenPages.all, render: () => previewPage.render(task) };
}
type MemoryPage = ReturnType<ReturnType<typeof createMemoryDesktop>["hiddenPages"]["all"]>[number]["page"];

async function photograph(page: MemoryPage, { id }: AgentPreviewTask): Promise<void> {
  // The capture must come before the result: once a result has settled the task, its id is no
  // longer pending and a capture is refused. The page number is added here because the capture
  // answers only data and media type.
  const image = { ...(await page.call("agent-preview:capture", id)), page: 1 };
  page.notify("agent-preview:result", id, { images: [image] });
}

test("files are drawn one after the other, by a page that closes when nobody needs it", async () => {
  let atWork = 0;
  const { pages, render } = start(async (page, task) => {
    // A second task that began before the first was photographed would make this 2.
    expect(++atWork).toBe(1);
    await photograph(page, task);
    atWork--;
  });
  const image = { data: Buffer.from("picture").toString("base64"), mediaType: "image/jpeg", page: 1 };
  expect(await Promise.all([render(), render()])).toEqual([{ images: [image] }, { images: [image] }]);
  expect(pages()).toHaveLength(1);
  // The second drawing started the idle time anew when it ended, and this advance covers the whole
  // of it.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(pages()).toEqual([]);
  await render();
  expect(pages()).toHaveLength(1);
});

test("a page that goes or hangs fails its task, and the next file gets a new one", async () => {
  // Each render takes the next script from the front, so the order here is the order of the
  // expectations below. The scripts may use `pages` before its declaration because they run only
  // after `start` has returned.
  const plays = [
    () => pages()[0]!.close(),
    () => {},
    (page: MemoryPage, { id }: AgentPreviewTask) =>
      page.notify("agent-preview:error", id, { code: "page_out_of_range", message: "" }),
    (page: MemoryPage, { id }: AgentPreviewTask) =>
      page.notify("agent-preview:error", id, { code: "render_budget_exceeded", message: "页数超过 80 页限制" }),
    photograph,
  ];
  const { pages, render } = start((page, task) => plays.shift()!(page, task));
  await expect(render()).rejects.toThrow("Agent 预览 renderer 已关闭");
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const hanging = expect(render()).rejects.toThrow("Agent 预览 renderer 渲染超时");
  await vi.advanceTimersByTimeAsync(120_000);
  await hanging;
  // Running out of time closes the page as well, so the next render has to open another.
  expect(pages()).toEqual([]);
  // The script sent an empty message, so the error carries the fallback sentence.
  await expect(render()).rejects.toMatchObject({
    code: "page_out_of_range",
    message: "页码超出范围",
    retryable: false,
  });
  await expect(render()).rejects.toMatchObject({ code: "render_budget_exceeded", retryable: false });
  await render();
});

test("no picture is taken but for the task that is being drawn", async () => {
  const { render } = start(async (page, task) => {
    // No pending task has this id, so the call is refused. The result sent next under the same id
    // must be dropped too: if it settled the task, `images` would be empty and the length below 0.
    await expect(page.call("agent-preview:capture", "other")).rejects.toThrow("无效的 Agent 预览截图请求");
    page.notify("agent-preview:result", "other", { images: [] });
    await photograph(page, task);
  });
  expect((await render()).images).toHaveLength(1);
});
