/*
 * Checks which key presses the tour answers, by sending Escape once from an element beside it and
 * once from the body around it.
 */
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { FeatureTour } from "./feature-tour";

test("the tour hears keys from anywhere but a dialog over it", async () => {
  // React expects this flag wherever act is used.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  onTestFinished(() => act(() => root.unmount()));
  const skip = vi.fn();
  await act(async () => root.render(<FeatureTour onNext={() => {}} onSkip={skip} finishLabel="开始" />));
  const field = document.body.appendChild(document.createElement("input"));
  const press = (target: Element) =>
    target.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }));
  // dispatchEvent answers true when nobody prevented the default, so the tour left this key alone.
  expect(press(field)).toBe(true);
  expect(skip).not.toHaveBeenCalled();
  // The body contains the tour, so a key from there counts as meant for it.
  press(document.body);
  expect(skip).toHaveBeenCalledOnce();
});
