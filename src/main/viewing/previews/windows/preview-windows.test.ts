/*
 * Checks where a preview window is placed, then follows one preview from opening to closing on an
 * in-memory desktop. The steps of that second test build on each other: the id from the first
 * opening is used until the window has closed.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { expect, test } from "vitest";
import { placeInMiddle, registerPreviewWindows } from ".";

test.each([
  [1920, 1080, { x: 410, y: 160, width: 1100, height: 760 }],
  [1280, 720, { x: 90, y: 51, width: 1100, height: 619 }],
  [600, 400, { x: -20, y: -40, width: 640, height: 480 }],
])("on a display of %i × %i", (width, height, place) =>
  expect(placeInMiddle({ x: 0, y: 0, width, height })).toEqual(place),
);

test("a file has one window, whose page may ask for its own session alone", async () => {
  const { messages, windows } = createMemoryDesktop();
  registerPreviewWindows(messages, {
    openWindow: ({ query }) => windows.open({ address: `app:/${query}` }),
    workAreaAround: (_, [area]) => area!,
    shareCore: () => {},
  });
  messages.handle("file:describe-path", () => ({ kind: "missing" as const }));
  const main = await windows.open({ address: "app:/" });
  const file = { sessionId: "s", dirPath: "/work", filePath: "a.md" };

  expect(await main.page.call("preview:open-detached", { ...file, dirPath: "" })).toBeNull();
  // Both are sent before either is answered, and they spell the path differently. One id and two
  // windows, the main one included, show that they met.
  const [id, again] = await Promise.all([
    main.page.call("preview:open-detached", file),
    main.page.call("preview:open-detached", { ...file, filePath: "/work/a.md" }),
  ]);
  expect([again, windows.all().length]).toEqual([id, 2]);
  const { page, close } = windows.all()[1]!;
  expect(await page.call("preview:get-detached-data", id!)).toMatchObject({ ...file, id, title: "a.md" });
  expect(await page.call("file:describe-path", "a.md", { sessionId: "s" })).toEqual({ kind: "missing" });
  // No session, a foreign one, and the right one together with a workspace are all refused.
  for (const access of [undefined, { sessionId: "t" }, { sessionId: "s", workspaceSlug: "w" }]) {
    await expect(page.call("file:describe-path", "a.md", access)).rejects.toThrow("此窗口无权使用");
  }

  close();
  // The entry goes with the window's closed event, so the question is repeated until the answer is
  // null.
  await expect.poll(() => main.page.call("preview:get-detached-data", id!)).toBeNull();
  expect(await main.page.call("preview:open-detached", file)).not.toBe(id);
});
