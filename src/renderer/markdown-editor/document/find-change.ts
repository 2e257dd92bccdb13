import type { Piece } from "./write-document";

/** Which blocks another text leaves as they are, and where in it the others stand. */
interface TextChange {
  blocksBefore: number;
  blocksAfter: number;
  from: number;
  to: number;
}

/** One block on either side is read again, for what stands beside it may mean something else now. */
export function findChange(pieces: readonly Piece[], rest: string, text: string): TextChange {
  let blocksBefore = 0;
  let from = 0;
  while (blocksBefore < pieces.length && text.startsWith(pieces[blocksBefore]!.text, from)) {
    from += pieces[blocksBefore++]!.text.length;
  }
  if (blocksBefore > 0) from -= pieces[--blocksBefore]!.text.length;

  let blocksAfter = 0;
  let to = text.length - rest.length;
  if (!text.endsWith(rest)) return { blocksBefore, blocksAfter, from, to: text.length };
  for (let piece = pieces.at(-1); piece && blocksBefore + blocksAfter < pieces.length;) {
    if (to - piece.text.length < from || !text.endsWith(piece.text, to)) break;
    to -= piece.text.length;
    piece = pieces.at(-1 - ++blocksAfter);
  }
  if (blocksAfter > 0) to += pieces.at(-blocksAfter--)!.text.length;
  return blocksAfter > 0
    ? { blocksBefore, blocksAfter, from, to }
    : { blocksBefore, blocksAfter, from, to: text.length };
}
