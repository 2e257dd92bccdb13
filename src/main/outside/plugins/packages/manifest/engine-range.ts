import { compareVersions } from "@riziro/shared/releases";

const MOST_COMPARATORS = 8;
const COMPARATOR = /^(>=|<=|>|<|=)?(\d+\.\d+\.\d+)$/;

/** Whether a version meets all of a range, such as ">=1.2.0 <2.0.0". */
export function satisfiesEngineRange(range: string, version: string): boolean {
  const comparators = range.split(/\s+/).filter(Boolean);
  if (comparators.length === 0 || comparators.length > MOST_COMPARATORS) {
    throw new Error("engines.riziro 范围不能为空或过长");
  }
  // What leads to a version can do already what it will.
  const running = version.replace(/[-+].*/, "");
  return comparators.every((comparator) => {
    const [, operator, wanted] = COMPARATOR.exec(comparator) ?? [];
    if (!wanted) throw new Error(`不支持的 Riziro 版本范围：${comparator}`);
    const order = compareVersions(running, wanted);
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
