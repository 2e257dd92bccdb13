/*
 * Sends a one-sheet workbook through fillResults and checks the type and the value written into
 * each formula cell, one for each kind of result.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, test } from "vitest";
import { fillResults } from "./fill-results";

test("results are written as what they are, and a formula without one as itself", () => {
  // The formulas are escaped as in XML. The last one has no result, so its own text is expected,
  // with "=" in front.
  const formulas = ["1+1", "1=1", "1/0", '"&lt;"&amp;1', "X(1)&amp;2"];
  const cells = formulas.map((formula, row) => `<c r="A${row + 1}" s="3"><f>${formula}</f><v></v></c>`);
  const parts = {
    "xl/workbook.xml": `<sheets><sheet name="账" r:id="r1"/></sheets>`,
    "xl/_rels/workbook.xml.rels": `<Relationship Id="r1" Target="worksheets/sheet1.xml"/>`,
    "xl/worksheets/sheet1.xml": `${cells.join("")}<c r="B1"><v>7</v></c>`,
  };
  const workbook = zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)])));
  const sheet = strFromU8(unzipSync(fillResults(workbook)!)["xl/worksheets/sheet1.xml"]!);
  expect([...sheet.matchAll(/ s="3" t="(\w+)">.*?<v>(.*?)<\/v>/g)].map(([, type, value]) => [type, value])).toEqual([
    ["n", "2"],
    ["b", "1"],
    ["e", "#DIV/0!"],
    ["str", "&lt;1"],
    ["str", "=X(1)&amp;2"],
  ]);
  // A cell without a formula has to come through unchanged.
  expect(sheet).toContain(`<c r="B1"><v>7</v></c>`);
});
