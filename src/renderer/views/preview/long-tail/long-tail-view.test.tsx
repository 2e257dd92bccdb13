/*
 * Follows what the reader sees of a document whose first read finds nothing and which is then
 * tried again.
 */
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { LongTailView } from "./long-tail-view";

/**
 * Hoisted, because the mock's factory runs before the body of this module. Each read leaves its
 * resolver here, so the test decides when the host answers.
 */
const host = vi.hoisted(() => ({ answers: [] as ((found: null) => void)[] }));
vi.mock("../../../lib/desktop-api", () => ({
  desktopAPI: {
    resolveFilePath: () => new Promise((resolve) => host.answers.push(resolve)),
    getDefaultAppForFile: async () => null,
  },
}));

test("a document that is tried again is shown as being read", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // The page reader calls this with `new`, which an arrow function would not allow.
  vi.stubGlobal(
    "ResizeObserver",
    vi.fn(function () {
      return { observe() {}, disconnect() {} };
    }),
  );
  const file = { filePath: "/a.eml", access: {}, revision: "1", size: 1, isReadOnly: true };
  await act(async () => createRoot(document.body).render(<LongTailView {...file} />));
  const shown = () => document.body.textContent;
  expect(shown()).toContain("正在解析文件…");
  // Null stands for a file that wasn't found, which ReadDocument turns into a failure.
  await act(async () => host.answers[0]!(null));
  expect(shown()).toContain("无法读取该文件");
  expect(shown()).not.toContain("正在解析文件…");
  const again = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "重试")!;
  await act(async () => again.click());
  expect(shown()).toContain("正在解析文件…");
});
