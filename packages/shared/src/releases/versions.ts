/** The numbers of versions: "0.2.0", "0.2.0-beta.1", and "0.2.0+internal.3" for builds that only go round in the house. */

/** Negative when the first is the older one. What stands behind a "+" does not count. People also write "1.2" or "v2". */
export function compareVersions(one: string, other: string): number {
  const [a, b] = [readVersion(one), readVersion(other)];
  for (let index = 0; index < 3; index++) {
    const difference = (a.numbers[index] ?? 0) - (b.numbers[index] ?? 0);
    if (difference !== 0) return difference;
  }
  // A version comes after all that led to it.
  if (!a.before || !b.before) return (a.before ? 0 : 1) - (b.before ? 0 : 1);
  return a.before.localeCompare(b.before, "en", { numeric: true });
}

export const newerFirst = (one: string, other: string): number => compareVersions(other, one);

export const isPrerelease = (version: string): boolean => readVersion(version).before !== "";
export const isInternal = (version: string): boolean => version.includes("+");
/** What an update server may offer. */
export const isForEverybody = (version: string): boolean => !isPrerelease(version) && !isInternal(version);

export function readVersion(version: string): { numbers: number[]; before: string } {
  const [, numbers = "", before = ""] = /^\s*v?([\d.]+)(?:-([^+]*))?/i.exec(version) ?? [];
  return { numbers: numbers.split(".").map(Number), before };
}
