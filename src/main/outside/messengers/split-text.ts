/** Pieces that a platform takes, in order. They end with a line where one is near, and never within a sign. */
export function splitText(text: string, most: number): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (rest.length > most) {
    const line = rest.lastIndexOf("\n", most);
    const isHalf = /[\uD800-\uDBFF]/.test(rest[most - 1]!);
    const end = line > most / 2 ? line + 1 : isHalf ? most - 1 : most;
    pieces.push(rest.slice(0, end));
    rest = rest.slice(end);
  }
  return [...pieces, rest];
}
