import { history, isolateHistory } from "@codemirror/commands";
import { ChangeSet, Compartment, StateField, Transaction, type ChangeSpec } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";

interface Place {
  readonly from: number;
  /** Behind the next character at least: words that were taken out return before that one. */
  readonly to: number;
}

/** Where undo or redo would write. */
const places = StateField.define<readonly Place[]>({
  create: () => [],
  update(known, transaction) {
    if (!transaction.docChanged) return known;
    const { changes, startState } = transaction;
    const moved = known.map(({ from, to }) =>
      seenRange(changes.mapPos(from, 1), changes.mapPos(Math.min(to, startState.doc.length), -1)),
    );
    if (transaction.annotation(Transaction.addToHistory) === false) return moved;
    changes.iterChangedRanges((_, __, from, to) => moved.push(seenRange(from, to)));
    return joined(moved);
  },
});

const seenRange = (from: number, to: number): Place => ({ from, to: Math.max(from + 1, to) });

function joined(all: readonly Place[]): Place[] {
  const result: Place[] = [];
  for (const place of all.toSorted((one, other) => one.from - other.from)) {
    const last = result.at(-1);
    if (last && place.from <= last.to) result[result.length - 1] = { from: last.from, to: Math.max(last.to, place.to) };
    else result.push(place);
  }
  return result;
}

function touches(changes: ChangeSet, known: readonly Place[]): boolean {
  let isTouched = false;
  changes.iterChangedRanges((from, to) => (isTouched ||= known.some((place) => from < place.to && to > place.from)));
  return isTouched;
}

/** Whoever undoes means what they have done themselves. */
export function createUndoHistory() {
  const part = new Compartment();
  const whole = [history(), places];
  return {
    extension: part.of(whole),
    /** Their own changes that were made elsewhere. */
    takeOwn(view: EditorView, changes: ChangeSpec): void {
      view.dispatch({ changes, annotations: isolateHistory.of("full") });
    },
    /**
     * The file has changed. Where others have written over the person's words, undo would put pieces of them into the new
     * ones: it begins anew then.
     */
    takeForeign(view: EditorView, given: ChangeSpec): void {
      const changes = view.state.changes(given);
      const isOver = touches(changes, view.state.field(places));
      const annotations = Transaction.addToHistory.of(false);
      view.dispatch({ changes, annotations, effects: isOver ? part.reconfigure([]) : [] });
      if (isOver) view.dispatch({ effects: part.reconfigure(whole) });
    },
  };
}
