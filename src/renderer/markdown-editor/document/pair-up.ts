import type { Node } from "@tiptap/pm/model";

/** For every block the place of the one it was made of: the same, or the one in its stead. Less than 0 for new ones. */
export function pairUp(blocks: readonly Node[], old: readonly Node[]): number[] {
  const most = Math.min(blocks.length, old.length);
  let start = 0;
  while (start < most && blocks[start] === old[start]) start++;
  let end = 0;
  while (end < most - start && blocks.at(-1 - end) === old.at(-1 - end)) end++;
  const shift = old.length - blocks.length;
  return blocks.map((_, place) => {
    if (place >= blocks.length - end) return place + shift;
    return place < Math.max(start, old.length - end) ? place : -1;
  });
}

/** For each changed text those that it can have been made of. Whoever parts or joins texts leaves the others in order. */
export function textsBefore(blocks: readonly Node[], old: readonly Node[], isKnown: (block: Node) => boolean) {
  const standing = new Set<Node>();
  const changed: Node[] = [];
  const collect = (block: Node) => {
    if (isKnown(block)) standing.add(block);
    else if (block.isTextblock) changed.push(block);
    else block.children.forEach(collect);
  };
  blocks.forEach(collect);
  const gone: Node[] = [];
  const collectGone = (block: Node) => {
    if (standing.has(block)) return;
    if (block.isTextblock) gone.push(block);
    else block.children.forEach(collectGone);
  };
  old.forEach(collectGone);
  const shift = gone.length - changed.length;
  const within = (place: number) => gone[Math.max(0, Math.min(place, gone.length - 1))];
  return new Map(
    changed.map((block, place) => [block, [within(place), within(place + shift)].filter((each) => each !== undefined)]),
  );
}
