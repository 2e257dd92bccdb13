/** A passage as it was copied has other blanks than on the page, and as Markdown it has other signs too. */
const comparisons = [
  { counts: /\S/gu, length: Infinity },
  { counts: /[\p{L}\p{N}]/gu, length: Infinity },
  { counts: /[\p{L}\p{N}]/gu, length: 40 },
];

/** Where a passage stands, across any number of elements. Failing that, where its beginning does. */
export function findQuoteRange(root: Element, text: string): Range | undefined {
  const nodes: Text[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) nodes.push(walker.currentNode as Text);

  for (const [place, { counts, length }] of comparisons.entries()) {
    const signsOf = (words: string) => words.match(counts) ?? [];
    const wanted = signsOf(text).slice(0, length).join("");
    // Few letters are found anywhere.
    if (wanted.length < (place === 0 ? 1 : 4)) continue;
    const kept = nodes.map(({ data }) => signsOf(data).join(""));
    const start = kept.join("").indexOf(wanted);
    if (start < 0) continue;

    /** The sign that lies `offset` behind the beginning of all that counts. */
    function signAt(offset: number) {
      let index = 0;
      while (offset >= kept[index]!.length) offset -= kept[index++]!.length;
      const sign = [...nodes[index]!.data.matchAll(counts)].find(([written]) => (offset -= written.length) < 0)!;
      return { node: nodes[index]!, start: sign.index, end: sign.index + sign[0].length };
    }
    const [first, last] = [signAt(start), signAt(start + wanted.length - 1)];
    const range = new Range();
    range.setStart(first.node, first.start);
    range.setEnd(last.node, last.end);
    return range;
  }
  return undefined;
}
