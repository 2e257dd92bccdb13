/** Functions that find a cell. */
import { forEach, isRows, type Argument, type Result, type Surroundings } from "../lists";
import { areaOf, lastColumn, lastRow, type Area } from "../parse";
import { compare, fault, Fault, isTrue, numberOf, order, textOf, Unsure, type Rows, type Value } from "../values";
import { matcher } from "./conditional";
import { need, ofValues, type Works } from "./given";
import { columnName } from "../../../column-name";

/**
 * The first row sets the width, so all rows have to be equally long.
 */
const transposed = (rows: Rows): Value[][] =>
  Array.from({ length: rows[0]?.length ?? 0 }, (_, column) => rows.map((row) => row[column]!));

/**
 * The last item that is not above the wanted one. Spreadsheets halve the list again and again: in one without order
 * they find what nobody can tell, unless all of it lies on one side.
 */
function placeInOrder(wanted: Value, list: readonly Value[], direction = 1): number {
  // An empty wanted value looks for 0.
  const sought = wanted ?? 0;
  // Items of another kind are skipped, but each keeps its place in the whole list, so a heading
  // above the numbers does not shift the answer.
  const known = [...list.entries()].filter(([, value]) => typeof value === typeof sought && !(value instanceof Fault));
  // With direction -1 the signs turn round, and one search serves falling lists as well.
  const steps = known.map(([, value]) => order(value, sought) * direction);
  const above = steps.findIndex((step) => step > 0);
  if (above >= 0 && steps.slice(above).some((step) => step <= 0)) throw new Unsure("This list is not in order.");
  // For 25 in 10, 20, 30 the first item above is at 2, so the one at 1 is found. Of equal items it
  // is the last. If even the first is above, nothing stands before it and the answer is #N/A.
  const found = known[(above < 0 ? known.length : above) - 1];
  if (!found) throw fault("#N/A");
  return found[0];
}

function positionOfValue(wanted: Value, list: readonly Value[], way: number): number {
  if (wanted instanceof Fault) throw wanted;
  // Way 0 wants the very value; 1 and -1 go on as the direction of the list.
  if (way !== 0) return placeInOrder(wanted, list, way);
  const place = list.findIndex(matcher(wanted));
  if (place < 0) throw fault("#N/A");
  return place;
}

/**
 * `turn` brings the table into lines of which the first is searched and another one answers:
 * columns for VLOOKUP, rows as they stand for HLOOKUP.
 */
function inTable(turn: (rows: Rows) => Rows) {
  return ([wanted, table, line, isNear]: readonly Argument[]): Result => {
    const lines = turn(table!.rows());
    // Left out, the last argument means a near match, which needs a list in order.
    const way = isNear && !isTrue(isNear.value()) ? 0 : 1;
    return forEach([wanted!.each(), line!.each()], ([value = null, number = null]) => {
      const column = lines[Math.trunc(numberOf(number)) - 1];
      if (!column) throw fault(numberOf(number) < 1 ? "#VALUE!" : "#REF!");
      return column[positionOfValue(value, lines[0]!, way)]!;
    });
  };
}

const isLine = (rows: Rows) => rows.length === 1 || rows[0]?.length === 1;

function placeGiven(given: readonly Argument[], around: Surroundings): Area | undefined {
  // Without an argument, ROW and COLUMN mean the cell of the formula itself.
  if (!given[0])
    return { kind: "area", top: around.row, left: around.column, bottom: around.row, right: around.column };
  const result = given[0].result();
  return typeof result === "object" && result !== null && "kind" in result ? result : undefined;
}

function countingFrom(first: "top" | "left", last: "bottom" | "right") {
  return (given: readonly Argument[], around: Surroundings): Result => {
    const place = placeGiven(given, around);
    if (!place) throw fault("#VALUE!");
    const numbers = Array.from({ length: place[last] - place[first] + 1 }, (_, index) => place[first] + index);
    if (numbers.length === 1) return numbers[0]!;
    // The limit keeps a reference to whole columns from building a huge list.
    if (!around.takesLists || numbers.length > 100_000) throw new Unsure("A list stands where one value is wanted.");
    // Rows are listed downwards and columns along: ROW(A2:A4) gives 2, 3 and 4 below each other.
    return first === "top" ? numbers.map((number) => [number]) : [numbers];
  };
}

const sizeOf =
  (first: "top" | "left", last: "bottom" | "right") => (given: readonly Argument[], around: Surroundings) => {
    const place = placeGiven(given, around);
    // The size of a place follows from its corners, without reading a cell.
    if (place) return place[last] - place[first] + 1;
    const rows = need(given, 0).rows();
    return first === "top" ? rows.length : (rows[0]?.length ?? 0);
  };

const whole = (given: Argument | undefined, usual = 0) => (given ? Math.trunc(numberOf(given.value())) : usual);

export const lookup: Works = {
  VLOOKUP: inTable(transposed),
  HLOOKUP: inTable((rows) => rows),
  MATCH([wanted, list, way]) {
    const rows = list!.rows();
    if (!isLine(rows)) throw fault("#N/A");
    // Only the sign of the way matters, and without one the list is taken as rising.
    const direction = Math.sign(whole(way, 1));
    return forEach([wanted!.each()], ([value = null]) => positionOfValue(value, rows.flat(), direction) + 1);
  },
  LOOKUP([wanted, list, answers]) {
    const rows = list!.rows();
    // A table wider than high is searched in its first row and answers from its last; a square or
    // higher one does the same with columns.
    const isWide = (rows[0]?.length ?? 0) > rows.length;
    const lines = isWide ? rows : transposed(rows);
    const results = answers ? answers.rows().flat() : lines.at(-1)!;
    return forEach([wanted!.each()], ([value = null]) => {
      if (value instanceof Fault) throw value;
      return results[placeInOrder(value, lines[0]!)] ?? null;
    });
  },
  XLOOKUP([wanted, list, answers, otherwise, way, direction]) {
    const [rows, results] = [list!.rows(), answers!.rows()];
    // The ways 1 and -1, which settle for a neighbouring item, and the directions 2 and -2, which
    // halve the list, end here.
    if (!isLine(rows) || !isLine(results) || whole(way) % 2 !== 0 || Math.abs(whole(direction, 1)) !== 1) {
      throw new Unsure("This way to look up is not known.");
    }
    const items = rows.flat();
    const value = wanted!.value();
    // "*" and "?" stand for other signs only in way 2; otherwise they are compared as they are.
    const isMeant =
      whole(way) === 2 ? matcher(value) : (item: Value) => typeof item === typeof value && compare(item, value) === 0;
    const place = whole(direction, 1) > 0 ? items.findIndex(isMeant) : items.findLastIndex(isMeant);
    if (place >= 0) return results.flat()[place]!;
    if (!otherwise) throw fault("#N/A");
    // Worked out only when nothing was found.
    return otherwise.result();
  },
  INDEX([cells, row, column]) {
    const from = cells!.result();
    const isPlace = typeof from === "object" && from !== null && "kind" in from;
    // A place is not read, so INDEX can give back a place that still serves as the corner of a
    // range or for OFFSET.
    const rows = isPlace ? undefined : cells!.rows();
    const height = isPlace ? from.bottom - from.top + 1 : rows!.length;
    const width = isPlace ? from.right - from.left + 1 : (rows![0]?.length ?? 0);
    // In a single row the only number is the one of the column.
    const isAlong = !column && height === 1;
    function at(first: Value, second: Value): Result {
      const places = [first, second].map((value) => Math.trunc(numberOf(value)));
      // If the column is left out, a single column answers with its one cell, while a wider range
      // gets 0 and so gives the whole row.
      const [down, along] = isAlong ? [1, places[0]!] : [places[0]!, column || width > 1 ? places[1]! : 1];
      if (down < 0 || along < 0) throw fault("#VALUE!");
      if (down > height || along > width) throw fault("#REF!");
      // 0 stands for all rows, and below for all columns; other numbers count from 1, while the
      // offsets count from 0.
      const [top, bottom] = down === 0 ? [0, height - 1] : [down - 1, down - 1];
      const [left, right] = along === 0 ? [0, width - 1] : [along - 1, along - 1];
      if (isPlace) {
        return {
          ...from,
          top: from.top + top,
          bottom: from.top + bottom,
          left: from.left + left,
          right: from.left + right,
        };
      }
      const chosen = rows!.slice(top, bottom + 1).map((line) => line.slice(left, right + 1));
      // A single item is taken out of its rows, so that it counts as a value and not as a list.
      return chosen.length === 1 && chosen[0]!.length === 1 ? chosen[0]![0]! : chosen;
    }
    const [first, second] = [row?.each() ?? 0, column?.each() ?? 0];
    if (!isRows(first) && !isRows(second)) return at(first, second);
    throw new Unsure("Several places at once are not known.");
  },
  OFFSET([from, down, along, height, width]) {
    const place = from!.result();
    if (typeof place !== "object" || place === null || !("kind" in place)) throw fault("#VALUE!");
    const [top, left] = [place.top + whole(down), place.left + whole(along)];
    const rows = whole(height, place.bottom - place.top + 1);
    const columns = whole(width, place.right - place.left + 1);
    if (rows < 0 || columns < 0) throw new Unsure("Ranges that lead upwards are not known.");
    // OFFSET(A1, 1, 2, 3, 1) starts at row 2 and column 3 and ends at row 2 + 3 - 1 = 4, which is
    // C2:C4. Without sizes the range keeps its own.
    const area = { ...place, top, left, bottom: top + rows - 1, right: left + columns - 1 };
    if (top < 1 || left < 1 || !rows || !columns || area.bottom > lastRow || area.right > lastColumn)
      throw fault("#REF!");
    return area;
  },
  INDIRECT([text, isUsual]) {
    if (isUsual && !isTrue(isUsual.value())) throw new Unsure("Places by numbers are not known.");
    const [, quoted, sheet, place] =
      /^(?:'((?:[^']|'')+)'!|([^'!]+)!)?(\$?[A-Z]{0,3}\$?\d*(?::\$?[A-Z]{0,3}\$?\d*)?)$/i.exec(textOf(text!.value())) ??
      [];
    // The pattern above also lets through letters or digits alone, such as "AB" or "12". A single
    // cell needs both, and whole columns or rows need a colon.
    if (!place || !/^\$?[A-Z]+\$?\d+$|:/i.test(place)) throw new Unsure("This place is not understood.");
    // Within quotes a doubled apostrophe stands for one: 'It''s'!A1 means the sheet It's.
    return areaOf(place.toUpperCase(), sheet ?? quoted?.replaceAll("''", "'"));
  },
  ROW: countingFrom("top", "bottom"),
  COLUMN: countingFrom("left", "right"),
  ROWS: sizeOf("top", "bottom"),
  COLUMNS: sizeOf("left", "right"),
  TRANSPOSE: (given) => transposed(need(given, 0).rows()),
  HYPERLINK: ([address, text]) => (text ?? address!).value(),
  ADDRESS: ofValues((row = null, column = null, kind = 1, isUsual = true, sheet = null) => {
    if (!isTrue(isUsual) || sheet !== null) throw new Unsure("Only plain addresses are known.");
    // Kind 1 fixes both, 2 only the row, 3 only the column and 4 neither.
    const [isFixedRow, isFixedColumn] = [numberOf(kind) < 3, numberOf(kind) % 2 === 1];
    const name = columnName(numberOf(column) - 1);
    return `${isFixedColumn ? "$" : ""}${name}${isFixedRow ? "$" : ""}${numberOf(row)}`;
  }),
};
