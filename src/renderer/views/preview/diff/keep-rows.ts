/**
 * The library's worker sends coloured rows packed, and the library unpacks a row with each look at it. It then takes the
 * row for another one, and with every frame of a scroll all rows on screen would be written anew.
 */
import { RowSource } from "@pierre/diffs";

const setHighlightRows = Reflect.get(RowSource.prototype, "setHighlightRows") as RowSource["setHighlightRows"];

RowSource.prototype.setHighlightRows = function (given) {
  const [deletionRows, additionRows] = [unpackedOnce(given.deletionRows), unpackedOnce(given.additionRows)];
  setHighlightRows.call(this, { ...given, deletionRows, additionRows });
};

function unpackedOnce<Row extends object>(rows: readonly Row[]): readonly Row[] {
  const unpacked = new Map<PropertyKey, Row>();
  return new Proxy(rows, {
    get(target, place) {
      const known = unpacked.get(place);
      if (known) return known;
      const value = Reflect.get(target, place) as unknown;
      if (typeof value === "object" && value !== null) unpacked.set(place, value as Row);
      return value;
    },
  });
}
