/*
 * Drives the wait for a page by hand: requestAnimationFrame only fills a queue, and pass() runs it
 * frame by frame. The tests put the page into the document late, or take the active mark off the
 * button, and look where the focus ends up.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { mainViews } from "../../views/main-views";
import { enterMainView } from "./sidebar-navigation";

const calendar = mainViews.find(({ id }) => id === "planning-calendar")!;
const page = `<main data-riziro-navigation-region="planning"><button data-planning-primary-action="calendar"></button></main>`;

let button: HTMLElement;
let frames: FrameRequestCallback[];
function pass(count: number): void {
  // splice(0) empties the queue before its callbacks run, so a frame they ask for waits for the
  // next round.
  for (let frame = 0; frame < count; frame++) for (const callback of frames.splice(0)) callback(frame);
}

beforeEach(() => {
  Object.assign(HTMLElement.prototype, { checkVisibility: () => true, scrollIntoView() {} });
  frames = [];
  vi.stubGlobal("requestAnimationFrame", (callback: FrameRequestCallback) => frames.push(callback));
  document.body.innerHTML = "<button data-riziro-navigation-active></button>";
  button = document.querySelector("button")!;
  button.focus();
});

test("the keys follow into a page that needs long to load", () => {
  enterMainView(calendar, button);
  // Far more than the 120 frames of patience, which are not counted down while the region is
  // missing.
  pass(1_000);
  button.insertAdjacentHTML("afterend", page);
  pass(1);
  expect(document.activeElement).toBe(document.querySelector("[data-planning-primary-action]"));
});

test("the keys stay with who has closed the page again before it came", () => {
  enterMainView(calendar, button);
  delete button.dataset.riziroNavigationActive;
  pass(2);
  button.insertAdjacentHTML("afterend", page);
  pass(2);
  expect(document.activeElement).toBe(button);
  // An empty queue shows that the waiting has ended, not merely that the focus stayed.
  expect(frames).toEqual([]);
});
