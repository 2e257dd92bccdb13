/*
 * Sends a sheet with one merged title through giveTitlesRoom and checks the height that its row
 * then has. Undefined means that the row states none, and the library is left to find it.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, test } from "vitest";
import { giveTitlesRoom } from "./title-heights";

/**
 * Style 0 has letters of 11, style 1 of 20. Times 1.3 that makes 14.3, which is below the usual 15
 * and changes nothing, and 26.
 */
const styles = `<styleSheet><fonts><font><sz val="11"/></font><font><b/><sz val="20"/></font></fonts>
  <cellXfs><xf fontId="0"/><xf fontId="1"><alignment/></xf></cellXfs></styleSheet>`;
const title = '<c r="A1" s="1" t="inlineStr"><is><t>报表</t></is></c><c r="B1" s="1"/>';

test.each([
  ["a large one", `<row r="1">${title}</row>`, "A1:F1", "26.00"],
  ["one of usual size", `<row r="1">${title.replaceAll('s="1"', 's="0"')}</row>`, "A1:F1", undefined],
  ["one with a height of its own", `<row r="1" ht="18">${title}</row>`, "A1:F1", "18"],
  ["one over several rows", `<row r="1">${title}</row>`, "A1:F2", undefined],
  ["one below an empty row", `<row r="9" ht="8"/><row r="1">${title}</row>`, "A1:F1", "26.00"],
  ["one beside other texts", `<row r="1">${title}<c r="G1"><v>1</v></c></row>`, "A1:F1", undefined],
])("a merged title gets room: %s", (_, row, merged, height) => {
  const xml = `<worksheet><sheetData>${row}</sheetData><mergeCells><mergeCell ref="${merged}"/></mergeCells></worksheet>`;
  const given = zipSync({ "xl/styles.xml": strToU8(styles), "xl/worksheets/sheet1.xml": strToU8(xml) });
  // Without any change the function returns undefined, so the given workbook is looked at instead.
  const sheet = strFromU8(unzipSync(giveTitlesRoom(given) ?? given)["xl/worksheets/sheet1.xml"]!);
  expect(/<row (?=[^>]*r="1")[^>]*\bht="([^"]*)"/.exec(sheet)?.[1]).toBe(height);
});
