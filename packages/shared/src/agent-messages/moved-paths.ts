/** A copy in which every path into one folder leads into another. */
export function withPathsMoved<Value>(value: Value, from: string, to: string): Value {
  const goals = spellingsOf(to);
  const ways = spellingsOf(from).map((spelling, place) => [spelling, goals[place] ?? to] as const);
  const move = isOfWindows(from) === isOfWindows(to) ? moveWithin : moveAcross;
  return withTexts(value, (text) => ways.reduce((moved, [own, goal]) => move(moved, own, goal), text));
}

const isOfWindows = (path: string) => /^([a-z]:)?\\/i.test(path);

const moveWithin = (text: string, own: string, goal: string) => text.replaceAll(own, () => goal);

/** From one kind of system to the other, which separates the names behind the folder by another sign. */
function moveAcross(text: string, own: string, goal: string): string {
  const separator = isOfWindows(goal) ? "\\" : "/";
  const [first = "", ...others] = text.split(own);
  const isPath = first === "" && others.length === 1 && !text.includes("\n");
  const moved = others.map((rest) => {
    // Within a sentence nobody can tell a name with a blank from the next word.
    const end = isPath ? -1 : rest.search(/[\s"'`<>|*?，。；：）]/);
    const names = end < 0 ? rest : rest.slice(0, end);
    return names.replaceAll(/[\\/]+/g, () => separator) + rest.slice(names.length);
  });
  return [first, ...moved].join(goal);
}

/** On Windows the system, code, people and a bash each write a path in a way of their own. */
function spellingsOf(path: string): string[] {
  const [, drive, steps] = /^([a-z]):(\\.*)$/i.exec(path) ?? [];
  if (!drive || !steps) return [path];
  const way = steps.replaceAll("\\", "/");
  return [path, path.replaceAll("\\", "\\\\"), `${drive}:${way}`, `/${drive.toLowerCase()}${way}`];
}

function withTexts<Value>(value: Value, change: (text: string) => string): Value {
  if (typeof value === "string") return change(value) as Value;
  if (Array.isArray(value)) return value.map((one: unknown) => withTexts(one, change)) as Value;
  if (typeof value !== "object" || value === null) return value;
  // The provider has signed these words, and refuses them when they are changed.
  if ((value as { type?: unknown }).type === "thinking") return value;
  const entries = Object.entries(value).map(([key, one]) => [key, withTexts(one, change) as unknown]);
  return Object.fromEntries(entries) as Value;
}
