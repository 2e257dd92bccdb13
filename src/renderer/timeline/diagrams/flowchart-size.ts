/**
 * Estimates a flowchart's size by collecting names beside links and before opening brackets into
 * one set, so repeats count once.
 */
const linkPattern = /([A-Za-z_][\w-]*) *[-.]{2}[->] *([A-Za-z_][\w-]*)/g;
const shapePattern = /([A-Za-z_][\w-]*) *[[({]/g;

/** About how many nodes a flowchart has. */
export function countDiagramNodes(source: string): number {
  const names = new Set<string>();
  for (const [, from, to] of source.matchAll(linkPattern)) names.add(from!).add(to!);
  for (const [, name] of source.matchAll(shapePattern)) names.add(name!);
  return names.size;
}
