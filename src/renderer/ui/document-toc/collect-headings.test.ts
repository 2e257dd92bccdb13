// @vitest-environment jsdom
import { expect, test } from "vitest";
import { headingAt, headingsIn } from "./collect-headings";

// The blank h3 has no text after trimming and yields no entry. The repeated h2 gets the suffix -2
// because the first one already took the plain id.
document.body.innerHTML = `<h2>安装 步骤</h2><h3 id="own">细节</h3><h3> </h3><h2>安装 步骤</h2>`;
const headings = headingsIn(document.body);

test("each heading with a text has an id of its own, which stays", () => {
  expect(headings.map(({ id, level }) => [id, level])).toEqual([
    ["heading-安装-步骤", 2],
    ["own", 3],
    ["heading-安装-步骤-2", 2],
  ]);
  // A second pass finds the ids that the first wrote to the elements, so nothing is numbered anew.
  expect(headingsIn(document.body)).toEqual(headings);
});

test.each([
  ["in view", [1, 2], 0, "own"],
  ["the last that was passed", [], 2, "own"],
  ["the first, at the top of the document", [], 0, "heading-安装-步骤"],
])("the reader is at the heading that is %s", (_, inView, passed, id) => {
  const elements = new Set(inView.map((index) => headings[index]!.element));
  expect(headingAt(headings, elements, (heading) => headings.indexOf(heading) < passed)).toBe(id);
});
