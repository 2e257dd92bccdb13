import type { ComposerTool } from "./shown-tools";

/** In pixels, as the toolbar is drawn. */
const gap = 2;
const moreButtonWidth = 32;

/** Which tools stand in a row of this width, and which behind its last button. Both keep the given order. */
export function computeToolbarOverflow<Tool extends Pick<ComposerTool, "key" | "staysInRow">>(
  tools: readonly Tool[],
  widths: ReadonlyMap<string, number>,
  room: number,
): { visible: readonly Tool[]; overflow: readonly Tool[] } {
  const widthOf = (row: readonly Tool[]) => row.reduce((sum, { key }) => sum + (widths.get(key) ?? 0) + gap, -gap);
  if (room <= 0 || widthOf(tools) <= room) return { visible: tools, overflow: [] };

  const row = tools.filter(({ staysInRow }) => staysInRow);
  for (const tool of tools) {
    if (!tool.staysInRow && widthOf([...row, tool]) + gap + moreButtonWidth <= room) row.push(tool);
  }
  return { visible: tools.filter((tool) => row.includes(tool)), overflow: tools.filter((tool) => !row.includes(tool)) };
}
