/*
 * Presses a draggable element with mouse and pen and watches its `draggable` property.
 */
import { expect, test, vi } from "vitest";
import { disableDraggingForPen } from "./pen-guard";

test("nothing is dragged for as long as a pen is down on it; a mouse drags as ever", async () => {
  document.body.innerHTML = '<div draggable="true"><span></span></div>';
  const handle = document.querySelector("div")!;
  // The event does not bubble, yet the listeners on window get it in the capture phase.
  const press = (name: string, pointerType: string) =>
    handle.firstChild!.dispatchEvent(Object.assign(new Event(name), { pointerType }));
  const end = disableDraggingForPen();
  press("pointerdown", "mouse");
  expect(handle.draggable).toBe(true);
  press("pointerdown", "pen");
  expect(handle.draggable).toBe(false);
  press("pointerup", "pen");
  // The release restores it in a timeout, hence the wait.
  await vi.waitFor(() => expect(handle.draggable).toBe(true));
  end();
});
