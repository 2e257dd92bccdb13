/** A text in pieces, of which every second one is what was searched for. */
export function MarkedText({ pieces }: { pieces: readonly string[] }) {
  return pieces.map((piece, index) =>
    index % 2 === 0 ? (
      piece
    ) : (
      <mark key={index} className="bg-transparent font-medium text-primary">
        {piece}
      </mark>
    ),
  );
}
