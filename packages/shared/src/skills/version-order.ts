/** Whether the first version comes after the second, by the rules of semantic versions. People also write "1.2" or "v2". */
export function isNewerSkillVersion(candidate: string, recorded: string): boolean {
  const [first, second] = [partsOf(candidate), partsOf(recorded)];
  for (const [index, number] of first.numbers.entries()) {
    if (number !== second.numbers[index]) return number > second.numbers[index]!;
  }
  if (first.labels.length === 0 || second.labels.length === 0) return first.labels.length < second.labels.length;
  for (const [index, label] of first.labels.entries()) {
    const other = second.labels[index];
    if (other === undefined) return true;
    if (label !== other) return isLaterLabel(label, other);
  }
  return false;
}

/** The version that a change of this one gets. */
export function nextSkillVersion(version: string): string {
  const { numbers, labels } = partsOf(version);
  const [major = 0, minor = 0, patch = 0] = numbers;
  return [major, minor, labels.length > 0 ? patch : patch + 1].join(".");
}

function partsOf(version: string) {
  const [, numbers = "", labels] = /^\s*v?([\d.]*)(?:-([^+]*))?/i.exec(version) ?? [];
  const [major = 0, minor = 0, patch = 0] = numbers.split(".").map(Number);
  return { numbers: [major, minor, patch], labels: labels ? labels.split(".") : [] };
}

/** Numbers come before words and are compared as numbers. */
function isLaterLabel(label: string, other: string): boolean {
  const [isNumber, isOtherNumber] = [/^\d+$/.test(label), /^\d+$/.test(other)];
  if (isNumber && isOtherNumber) return Number(label) > Number(other);
  return isNumber === isOtherNumber ? label > other : isOtherNumber;
}
