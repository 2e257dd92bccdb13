import { columnName } from "@riziro/shared";
import { cellAt, relativeFormula, type Answer } from "@riziro/shared/workbooks";

interface Block {
  top: number;
  left: number;
  bottom: number;
  right: number;
  formula: string;
}

/**
 * The formulas behind results, which a table shows in their place. Those that were filled down or along are told once, as
 * the first cell has them.
 */
export function formulaNotes(answers: ReadonlyMap<number, Answer>): string[] {
  const cells = [...answers].flatMap(([place, { result, formula }]) =>
    result === undefined ? [] : [{ ...cellAt(place), formula }],
  );
  const blocks = new Map<string, Block[]>();
  for (const { row, column, formula } of cells.sort((a, b) => a.column - b.column || a.row - b.row)) {
    const key = relativeFormula(formula, row, column);
    const alike = blocks.get(key) ?? [];
    blocks.set(key, alike);
    const last = alike.at(-1);
    if (last?.right === column && last.bottom === row - 1) last.bottom = row;
    else alike.push({ top: row, left: column, bottom: row, right: column, formula });
  }
  return [...blocks.values()].flatMap(joined).map(({ top, left, bottom, right, formula }) => {
    const [first, last] = [`${columnName(left - 1)}${top}`, `${columnName(right - 1)}${bottom}`];
    return `[公式 ${first === last ? first : `${first}:${last}`}：=${formula}]`;
  });
}

/** Columns that lie side by side. */
function joined(blocks: readonly Block[]): Block[] {
  const wide: Block[] = [];
  for (const block of blocks) {
    const beside = wide.find(
      ({ top, bottom, right }) => top === block.top && bottom === block.bottom && right === block.left - 1,
    );
    if (beside) beside.right = block.right;
    else wide.push({ ...block });
  }
  return wide;
}
