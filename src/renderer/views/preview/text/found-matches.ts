/** Marks what the search has found in a text of any length: only the matches in view are drawn. */
import { selectAll } from "@codemirror/commands";
import { StateEffect, StateField, type EditorState, type Extension } from "@codemirror/state";
import { Decoration, EditorView, ViewPlugin, type DecorationSet, type ViewUpdate } from "@codemirror/view";
import { firstOf } from "../../../lib/first-of";
import { piecesOf, type ViewText } from "../find/view-text";

/**
 * How long the text must rest before a watcher hears of a change.
 */
const QUIET_MS = 150;

/** There can be millions, of which only those in view are asked for. */
interface Found {
  /**
   * The index runs from 0 to `count - 1`; `placeAt` answers with positions in the whole document.
   */
  readonly count: number;
  /** In their order. */
  placeAt(index: number): readonly [from: number, to: number];
  /**
   * Index of the match that the reader stands on, or -1 for none.
   */
  readonly active: number;
}

const nothing: Found = { count: 0, placeAt: () => [0, 0], active: -1 };
const show = StateEffect.define<Found>();
const found = StateField.define<Found>({
  create: () => nothing,
  // A new result wins over a change in the same transaction. A change alone drops all matches,
  // since their positions belong to the text before it.
  update(value, { effects, docChanged }) {
    for (const effect of effects) if (effect.is(show)) return effect.value;
    return docChanged ? nothing : value;
  },
});

const match = Decoration.mark({ class: "found-match" });
const activeMatch = Decoration.mark({ class: "found-match found-match-active" });

/**
 * Index of the first match that ends at or after `position`. With matches at 2–4 and 8–10,
 * position 4 gives 0 and position 5 gives 1.
 */
const firstFrom = ({ count, placeAt }: Found, position: number) =>
  firstOf(count, (index) => placeAt(index)[1] >= position);

/**
 * For each visible range, starts at the first match that reaches into it and stops at the first
 * that begins beyond it. The work so depends on what is in sight and not on the count.
 */
function marksIn(view: EditorView): DecorationSet {
  const state = view.state.field(found);
  return Decoration.set(
    view.visibleRanges.flatMap(({ from, to }) => {
      const marks = [];
      for (let index = firstFrom(state, from); index < state.count; index++) {
        const [start, end] = state.placeAt(index);
        if (start > to) break;
        marks.push((index === state.active ? activeMatch : match).range(start, end));
      }
      return marks;
    }),
    true,
  );
}

const drawn = ViewPlugin.fromClass(
  class {
    decorations: DecorationSet;
    constructor(view: EditorView) {
      this.decorations = marksIn(view);
    }
    update({ view, viewportChanged, docChanged, state, startState }: ViewUpdate): void {
      // Each search or step puts in a new object, so comparing identity also notices when only the
      // active match has moved.
      const hasChanged = (one: EditorState, other: EditorState) => one.field(found) !== other.field(found);
      if (viewportChanged || docChanged || hasChanged(state, startState)) this.decorations = marksIn(view);
    }
  },
  { decorations: (plugin) => plugin.decorations },
);

/** Whoever wants to hear that the text is another one. */
const watchers = new WeakMap<EditorView, Set<() => void>>();
const told = EditorView.updateListener.of(({ view, docChanged }) => {
  // Runs for each changed document; the waiting is done by the watchers themselves.
  if (docChanged) for (const changed of watchers.get(view) ?? []) changed();
});

/**
 * A view given to `textIn` needs this extension: without the field, `nearest` would throw and
 * marks would have nowhere to go.
 */
export const foundMatches: Extension = [found, drawn, told];

/**
 * Lets the search read a view's text in pieces and mark places in it. `read` has to come before
 * `mark`, because places count from the start of their piece and only `read` notes where each
 * piece begins.
 */
export function textIn(view: EditorView): ViewText {
  /** Where each piece begins that was given away. */
  let starts: number[] = [];
  return {
    *read() {
      // A search that was called off may still be reading.
      const its: number[] = (starts = []);
      // Pieces of 5 and 3 characters begin at 0 and 5, so a place from 1 to 2 in the second is 6
      // to 7 in the document.
      let start = 0;
      for (const piece of piecesOf(view.state.doc.toString())) {
        its.push(start);
        start += piece.length;
        yield piece;
      }
    },
    mark(places, active, isLed) {
      // Holds on to the starts of this search; a later `read` puts another array in `starts` and
      // leaves these places right.
      const pieces = starts;
      function placeAt(index: number) {
        const { part, from, to } = places[index]!;
        return [pieces[part]! + from, pieces[part]! + to] as const;
      }
      // Places are worked out only when asked for, so a long list costs nothing here. The view
      // scrolls only when led and when `active` names a place, which -1 does not.
      view.dispatch({
        effects: [
          show.of({ count: places.length, placeAt, active }),
          ...(isLed && places[active] ? [EditorView.scrollIntoView(placeAt(active)[0], { y: "center" })] : []),
        ],
      });
    },
    // Counts from the start of the line at the top of the view, so a match earlier in that line is
    // found too.
    nearest: () => firstFrom(view.state.field(found), view.lineBlockAtHeight(view.scrollDOM.scrollTop).from),
    selectAll() {
      view.focus();
      selectAll(view);
    },
    // Each change starts the wait anew, so a run of typing calls `changed` once at its end. The
    // returned function also cancels a wait that is still running.
    watch(changed) {
      const timer = { id: 0 };
      const later = () => {
        clearTimeout(timer.id);
        timer.id = window.setTimeout(changed, QUIET_MS);
      };
      watchers.set(view, (watchers.get(view) ?? new Set()).add(later));
      return () => {
        clearTimeout(timer.id);
        watchers.get(view)?.delete(later);
      };
    },
  };
}
