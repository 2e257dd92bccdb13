/*
 * Renders one row that uses `useHoverPanel` and checks that `pointerover` alone opens nothing,
 * while a `pointermove` after it does. Fake timers stand in for the wait, and the panel is looked
 * for in the whole document because a portal draws it into the body, outside the row.
 */
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { useHoverPanel } from "./hover-panel";

afterEach(() => void vi.useRealTimers());

function Row() {
  const { anchor, panel } = useHoverPanel({ label: "对话预览", side: "right" }, "内容");
  return (
    <div {...anchor} id="row">
      {panel}
    </div>
  );
}

test("a row that has moved under a resting pointer shows nothing until the hand moves", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.stubGlobal(
    "ResizeObserver",
    class {
      observe() {}
      disconnect() {}
    },
  );
  const page = document.body.appendChild(document.createElement("div"));
  await act(async () => createRoot(page).render(<Row />));
  /** The browser tells that the pointer is over a row whichever of the two has come. */
  async function shownAfter(type: "pointerover" | "pointermove") {
    await act(async () => {
      document.querySelector("#row")!.dispatchEvent(new MouseEvent(type, { bubbles: true }));
      // One second outlasts the default opening delay of 600 ms, so a panel that was going to open
      // has done so.
      vi.advanceTimersByTime(1_000);
    });
    return document.querySelector("aside")?.textContent;
  }
  expect(await shownAfter("pointerover")).toBeUndefined();
  expect(await shownAfter("pointermove")).toBe("内容");
});
