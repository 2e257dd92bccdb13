/*
 * Checks that drawings which grow huge through references are told from harmless ones, whichever
 * way they refer: links, fills, style rules or a drawing inside a picture. The heavy ones are
 * short texts built from levels that each point ten times to the level before.
 */
import { expect, test } from "vitest";
import { countShapes, drawingAt, mostShapes } from "./count-shapes";

const svg = (content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink">${content}</svg>`;
/**
 * With `use` links, `a0` comes to 2 shapes, `a1` to 1 + 10 × (1 + 2) = 31, `a2` to 321, and `a5`
 * to 322,221, which is past the limit long before the twelfth level.
 */
const nested = (link: (id: number) => string, wrap: (id: number, content: string) => string) =>
  svg(`<g id="a0"><path/></g>${Array.from({ length: 12 }, (_, id) => wrap(id + 1, link(id).repeat(10))).join("")}`);
const group = (id: number, content: string) => `<g id="a${id}">${content}</g>`;

// The last value says whether the count exceeds `mostShapes`. The circle must end with a small
// count, and broken markup must not throw.
test.each<[string, string, boolean]>([
  ["plain", svg("<path/>".repeat(50)), false],
  ["used twice", svg(`<path id="a"/><use href="#a"/><use xlink:href="#a"/>`), false],
  ["in a circle", svg(`<g id="a"><use href="#a"/><use href="#a"/></g>`), false],
  ["uses of uses", nested((id) => `<use href="#a${id}"/>`, group), true],
  ["old links", nested((id) => `<use xlink:href="#a${id}"/>`, group), true],
  [
    "patterns",
    nested(
      (id) => `<path fill="url(#a${id})"/>`,
      (id, content) => `<pattern id="a${id}">${content}</pattern>`,
    ),
    true,
  ],
  [
    "styles",
    svg(
      `<style>${Array.from({ length: 9 }, (_, id) => `.c${id}{fill:url("#p${id}")}`).join("")}</style>${Array.from({ length: 9 }, (_, id) => `<pattern id="p${id}">${`<path class="c${id - 1}"/>`.repeat(10)}</pattern>`).join("")}`,
    ),
    true,
  ],
  [
    "a picture in it",
    svg(`<image href="data:image/svg+xml,${encodeURIComponent(nested((id) => `<use href="#a${id}"/>`, group))}"/>`),
    true,
  ],
  ["broken", "<svg><g", false],
])("%s", (_, text, isHeavy) => expect(countShapes(text) > mostShapes).toBe(isHeavy));

test("a drawing is found in its address", () => {
  expect(drawingAt(`data:image/svg+xml;base64,${btoa("<svg/>")}`)).toBe("<svg/>");
  expect(drawingAt("data:image/svg+xml;charset=utf-8,%3Csvg/%3E")).toBe("<svg/>");
  // Undefined, not an empty text: this is no drawing at all.
  expect(drawingAt("data:image/png;base64,AA")).toBeUndefined();
});
