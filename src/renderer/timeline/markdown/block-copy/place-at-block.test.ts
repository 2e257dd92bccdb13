// @vitest-environment jsdom
import { expect, test } from "vitest";
import { placeAtBlock } from "./place-at-block";

/**
 * jsdom lays nothing out, so each element is given its rectangle and its offset size by hand.
 */
const at = (tag: string, left: number, top: number, width: number, height: number): HTMLElement => {
  const rect = new DOMRect(left, top, width, height);
  const element = document.createElement(tag);
  element.getBoundingClientRect = () => rect;
  element.getClientRects = () => [rect] as unknown as DOMRectList;
  return Object.defineProperties(element, { offsetWidth: { value: width }, offsetHeight: { value: height } });
};

/** A text of two lines, 400 wide; the toolbar is for the second. */
test.each([
  ["the upper edge", [], { top: "4px", right: "0px" }],
  ["beside a link above", [at("a", 300, 10, 100, 20)], { top: "4px", right: "104px" }],
  ["below, where links fill the line above", [at("a", 0, 10, 400, 20)], { top: "60px", right: "0px" }],
  ["the upper edge, where all is full", [at("a", 0, 0, 400, 100)], { top: "4px", right: "0px" }],
])("it stands at %s", (_, links, style) => {
  // The toolbar is 84 wide and 36 high, so it starts at x 316, y 4. Beside the link that begins at
  // 300 it moves left in steps of 8 until 212 + 84 fits, which leaves 104 on the right.
  const [root, block, toolbar] = [at("div", 0, 0, 400, 100), at("p", 0, 40, 400, 20), at("div", 0, 0, 84, 36)];
  root.append(...links);
  placeAtBlock(toolbar, block, root);
  expect(toolbar.style).toMatchObject(style);
});
