/** A piece of a message that is drawn by itself, so that a growing text redraws only its last piece. */
export type TextBlock = { kind: "markdown"; source: string } | { kind: "code"; language: string; code: string };

const fencePattern = /^(`{3,}|~{3,})[ \t]*([^\s`]*)[^`]*$/;
const listItemPattern = /^(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
/** What a definition or footnote says holds for the whole text. */
const definitionPattern = /^ {0,3}\[[^\]\n]+\]:/m;

/**
 * Cuts a text where its pieces mean the same apart as together: around code, and at blank lines that end a block. A
 * list stays whole, and so does a formula over several lines.
 */
export function splitBlocks(text: string): TextBlock[] {
  if (definitionPattern.test(text)) return [{ kind: "markdown", source: text }];
  const lines = text.replace(/\r\n?/g, "\n").split("\n");
  const blocks: TextBlock[] = [];
  let open: string[] = [];
  let isList = false;
  let isFormula = false;
  let isAfterBlank = false;

  function close() {
    if (open.some((line) => line.trim() !== "")) blocks.push({ kind: "markdown", source: open.join("\n") });
    open = [];
    isList = isFormula = isAfterBlank = false;
  }

  for (let index = 0; index < lines.length; index++) {
    const line = lines[index]!;
    const fence = isFormula ? null : fencePattern.exec(line);
    if (fence) {
      close();
      const end = endOfFence(lines, index + 1, fence[1]!);
      blocks.push({ kind: "code", language: fence[2]!, code: lines.slice(index + 1, end).join("\n") });
      index = end;
      continue;
    }
    if (line.trim() === "") {
      isAfterBlank = true;
    } else {
      const isItem = listItemPattern.test(line);
      if (isAfterBlank && !isFormula && !/^\s/.test(line) && !(isList && isItem)) close();
      if (open.length === 0) isList = isItem;
      if ((line.match(/\$\$/g)?.length ?? 0) % 2 === 1) isFormula = !isFormula;
      isAfterBlank = false;
    }
    open.push(line);
  }
  close();
  return blocks;
}

/** The line that closes the fence, or the end of a text that is still being written. */
function endOfFence(lines: readonly string[], from: number, marker: string): number {
  const closing = new RegExp(`^ {0,3}${marker[0]}{${marker.length},}[ \\t]*$`);
  for (let index = from; index < lines.length; index++) if (closing.test(lines[index]!)) return index;
  return lines.length;
}
