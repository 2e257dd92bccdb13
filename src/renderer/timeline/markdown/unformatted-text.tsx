import { memo } from "react";

const pieceLength = 4_000;

/** Text as it stands. Of a long one the browser lays out only the pieces that are in view. */
export const UnformattedText = memo(function UnformattedText({ text }: { text: string }) {
  const pieces = piecesOf(text);
  return (
    <div className="riziro-unformatted" data-long={pieces.length > 1 || undefined}>
      {pieces.map((piece, index) => (
        <div key={index}>{piece}</div>
      ))}
    </div>
  );
});

function piecesOf(text: string): string[] {
  const pieces: string[] = [];
  for (let start = 0; start < text.length;) {
    let piece = text.slice(start, start + pieceLength);
    if (start + pieceLength < text.length) {
      // After a line if there is one, and never through a character.
      piece = piece.slice(0, piece.lastIndexOf("\n") + 1) || piece.replace(/[\uD800-\uDBFF]$/, "");
    }
    pieces.push(piece);
    start += piece.length;
  }
  return pieces;
}
