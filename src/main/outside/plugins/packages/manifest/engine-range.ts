const MOST_COMPARATORS = 8;
const COMPARATOR = /^(>=|<=|>|<|=)?(\d+)\.(\d+)\.(\d+)$/;

/** Whether a version meets all of a range, such as ">=1.2.0 <2.0.0". */
export function satisfiesEngineRange(range: string, version: string): boolean {
  const comparators = range.split(/\s+/).filter(Boolean);
  if (comparators.length === 0 || comparators.length > MOST_COMPARATORS) {
    throw new Error("engines.riziro 范围不能为空或过长");
  }
  const running = version.split(/[-+]/)[0]!.split(".").map(Number);
  return comparators.every((comparator) => {
    const [, operator, ...wanted] = COMPARATOR.exec(comparator) ?? [];
    if (wanted.length === 0) throw new Error(`不支持的 Riziro 版本范围：${comparator}`);
    const order = compare(running, wanted.map(Number));
    switch (operator) {
      case ">":
        return order > 0;
      case ">=":
        return order >= 0;
      case "<":
        return order < 0;
      case "<=":
        return order <= 0;
      default:
        return order === 0;
    }
  });
}

function compare(one: readonly number[], other: readonly number[]): number {
  const place = one.findIndex((number, index) => number !== other[index]);
  return place < 0 ? 0 : one[place]! - other[place]!;
}
