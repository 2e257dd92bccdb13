/*
 * Mounts the overlay in a plain div and sends pen events to elements placed beside its canvas.
 * Whether the pen wrote is read from `defaultPrevented` of the move: the overlay prevents that
 * event once a stroke counts as ink. Controls have to leave it alone, and editable text has to
 * have it prevented.
 */
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { PenInkOverlay } from "./pen-ink-overlay";

vi.mock("../../../lib/desktop-api", () => ({ desktopAPI: { recognizeHandwriting: async () => ({}) } }));

test("the pen writes over text, and leaves what can be pressed to the hand", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // With no context the overlay's `draw` returns early, so the test needs no real canvas.
  HTMLCanvasElement.prototype.getContext = () => null;
  const surface = document.body.appendChild(document.createElement("div"));
  const root = createRoot(surface);
  await act(async () => root.render(<PenInkOverlay onText={() => {}} />));
  const send = (target: Element, name: string, clientX: number) => {
    const event = new MouseEvent(name, { bubbles: true, cancelable: true, clientX });
    target.dispatchEvent(Object.assign(event, { pointerType: "pen", pointerId: 1, pressure: 0.5 }));
    return event.defaultPrevented;
  };
  function isWritten(html: string): boolean {
    surface.insertAdjacentHTML("beforeend", html);
    const target = surface.lastElementChild!.querySelector("i") ?? surface.lastElementChild!;
    send(target, "pointerdown", 0);
    // 50 pixels are well past the overlay's reach of 4 for a tap.
    const isInk = send(target, "pointermove", 50);
    // Ends the stroke; while one is open, the overlay ignores the next pointerdown.
    send(target, "pointercancel", 50);
    return isInk;
  }
  const controls = [
    "<button><i></i></button>",
    "<textarea></textarea>",
    "<summary></summary>",
    '<b contenteditable="false"><i></i></b>',
    ...["button", "switch", "tab", "menuitem", "option", "treeitem"].map((role) => `<b role="${role}"><i></i></b>`),
  ];
  expect(controls.filter(isWritten)).toEqual([]);
  expect(isWritten('<div contenteditable="true"><i></i></div>')).toBe(true);
  await act(async () => root.unmount());
});
