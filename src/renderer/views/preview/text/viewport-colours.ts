/** Colours the code that is in view. What has been passed is forgotten in time, so a file may be of any length. */
import { Text, type Range } from "@codemirror/state";
import { Decoration, EditorView, ViewPlugin, type DecorationSet, type ViewUpdate } from "@codemirror/view";
import { openColours, type Run } from "../../../timeline/code/highlighter";

const LINES_IN_GROUP = 32;
/** Whoever scrolls back a little finds them coloured. */
const GROUPS_KEPT = 80;
/** Files without line ends are no code that somebody reads. */
const LONGEST_GROUP = 100_000;
/** While somebody writes, colours wait for a pause. */
const WRITING_PAUSE_MS = 120;
/** Between two groups: drawing colours takes longer than finding them, and must not hold up the scrolling. */
const SCROLLING_PAUSE_MS = 30;

const marks = new Map<string, Decoration>();
function markOf(color: string): Decoration {
  if (!marks.has(color)) marks.set(color, Decoration.mark({ attributes: { style: `color: ${color}` } }));
  return marks.get(color)!;
}

const groupAt = (text: Text, position: number) => Math.floor((text.lineAt(position).number - 1) / LINES_IN_GROUP);

function rangeOf(text: Text, group: number): { from: number; to: number } {
  const last = Math.min(text.lines, (group + 1) * LINES_IN_GROUP);
  return { from: text.line(group * LINES_IN_GROUP + 1).from, to: text.line(last).to };
}

function marksOf(runs: readonly Run[], from: number): Range<Decoration>[] {
  let position = from;
  return runs.flatMap(({ text, color }) => {
    const start = position;
    position += text.length;
    return color && text ? markOf(color).range(start, position) : [];
  });
}

export function viewportColours(grammar: string, theme: string) {
  return ViewPlugin.fromClass(
    class {
      decorations: DecorationSet = Decoration.none;
      /** In the order in which they were asked for. */
      private coloured = new Set<number>();
      private readonly colours = openColours(grammar, theme);
      private isWaiting = false;
      private timer: number | undefined;

      constructor(private readonly view: EditorView) {
        this.plan(0);
      }

      update({ docChanged, viewportChanged, changes, startState }: ViewUpdate): void {
        if (docChanged) {
          this.decorations = this.decorations.map(changes);
          let first = Infinity;
          changes.iterChangedRanges((from) => (first = Math.min(first, groupAt(startState.doc, from))));
          this.coloured = new Set([...this.coloured].filter((group) => group < first));
          this.plan(WRITING_PAUSE_MS);
        } else if (viewportChanged && this.timer === undefined) this.plan(SCROLLING_PAUSE_MS);
      }

      private plan(delay: number): void {
        clearTimeout(this.timer);
        this.timer = window.setTimeout(() => {
          this.timer = undefined;
          this.askNext();
        }, delay);
      }

      private askNext(): void {
        const { doc } = this.view.state;
        const { from, to } = this.view.viewport;
        const [first, last] = [groupAt(doc, from), groupAt(doc, to)];
        let group = first;
        while (group <= last && this.coloured.has(group)) group++;
        if (this.isWaiting || group > last) return;
        // The group before tells whether a comment or a string is open.
        if (group > 0 && !this.coloured.has(group - 1) && group === first) group--;

        const range = rangeOf(doc, group);
        this.coloured.add(group);
        if (range.to - range.from > LONGEST_GROUP) return this.plan(0);
        this.isWaiting = true;
        this.colours.ask(group, doc.sliceString(range.from, range.to), (runs) => {
          this.isWaiting = false;
          if (!runs) return;
          if (this.view.state.doc === doc) {
            this.decorations = this.decorations.update({
              add: marksOf(runs, range.from),
              filter: () => false,
              filterFrom: range.from,
              filterTo: range.to,
            });
            this.forgetFar(first);
            this.view.dispatch();
          } else this.coloured.delete(group);
          this.plan(SCROLLING_PAUSE_MS);
        });
      }

      private forgetFar(shown: number): void {
        if (this.coloured.size <= GROUPS_KEPT) return;
        const { doc } = this.view.state;
        for (const group of this.coloured) {
          if (Math.abs(group - shown) <= GROUPS_KEPT / 4) continue;
          this.coloured.delete(group);
          const { from, to } = rangeOf(doc, group);
          this.decorations = this.decorations.update({ filter: () => false, filterFrom: from, filterTo: to });
        }
      }

      destroy(): void {
        clearTimeout(this.timer);
        this.colours.dispose();
      }
    },
    { decorations: (plugin) => plugin.decorations },
  );
}
