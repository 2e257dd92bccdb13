import { isHistoryTransaction } from "@tiptap/pm/history";
import { Plugin, PluginKey, type EditorState, type Transaction } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { findTrigger, type ChipRules } from "../chip-rules";
import { chipNode } from "../markdown/chips";
import { leafText } from "../markdown/write-markdown";

/** Marks a change that nobody has typed: a pasted "@types/node" opens no list, which would take the next Enter. */
export const NOT_TYPED = "notTyped";
const longestQuery = 200;

interface Asking {
  /** The place of the sign. */
  from?: number;
  isDismissed?: boolean;
}

/** What has changed lately, so that an answer finds its question where it stands by now. */
interface Changes {
  count: number;
  latest: readonly Transaction["mapping"][];
}
const mostRemembered = 500;
const key = new PluginKey<Asking & Changes>("typed-mentions");

function triggerAtCaret({ selection: { empty, $from } }: EditorState) {
  const { parent, parentOffset, pos } = $from;
  if (!empty || !parent.isTextblock || parent.type.spec.code) return undefined;
  const found = findTrigger(parent.textBetween(Math.max(0, parentOffset - longestQuery), parentOffset, null, leafText));
  const from = found && pos - found.query.length - 1;
  // A command begins the message.
  const isElsewhere = found?.kind === "goal" && $from.before() > 0;
  return found && !isElsewhere ? { ...found, from: from! } : undefined;
}

type Trigger = NonNullable<ReturnType<typeof triggerAtCaret>>;

const isTyped = (change: Transaction) =>
  change.docChanged && !change.getMeta(NOT_TYPED) && !change.getMeta("uiEvent") && !isHistoryTransaction(change);

/** What stands before the caret has been typed elsewhere, just now. */
export const takeAsTyped = (view: EditorView) =>
  view.dispatch(view.state.tr.setMeta(key, { from: triggerAtCaret(view.state)?.from }));

/** Tells the view what is being asked for, and puts its answer in the place of the question. */
export function typedMentions(rules: () => ChipRules): Plugin {
  let told: string | undefined;

  /** What was asked for may be answered when its writer is already further on. */
  function choose(view: EditorView, { kind, query, from: asked }: Trigger, asOf: number, id: string): void {
    const { tr, schema, doc } = view.state;
    const { count, latest } = key.getState(view.state)!;
    const later = asOf < count ? latest.slice(asOf - count) : [];
    const from = later.reduce((place, mapping) => mapping.map(place), asked);
    const end = from + 1 + query.length;
    const textAt = (start: number, stop: number) =>
      doc.textBetween(start, Math.min(stop, doc.content.size), null, leafText);
    if (view.isDestroyed || end > doc.content.size || textAt(from + 1, end) !== query) return;
    if (kind === "goal") return view.dispatch(tr.insertText(` ${id}`, from, end).scrollIntoView());
    const isCommand = kind === "skill" && id.startsWith("/");
    const chip = isCommand ? schema.text(id) : chipNode({ mention: { kind, id } }, schema);
    const isApart = /^\s/.test(textAt(end, end + 1));
    view.dispatch(tr.replaceWith(from, end, isApart ? [chip] : [chip, schema.text(" ")]).scrollIntoView());
  }

  function tell(view: EditorView): void {
    // Syllables on their way to becoming characters are no query.
    if (view.isDestroyed || view.composing) return;
    const { from, isDismissed, count } = key.getState(view.state)!;
    const found = from === undefined || isDismissed ? undefined : triggerAtCaret(view.state);
    if (told === (told = JSON.stringify(found))) return;
    rules().onTyped(
      found && {
        kind: found.kind,
        query: found.query,
        isGuess: found.isGuess,
        locate: () => view.coordsAtPos(Math.min(found.from, view.state.doc.content.size), 1),
        choose: (id) => choose(view, found, count, id),
        dismiss(press) {
          view.dispatch(view.state.tr.setMeta(key, { from, isDismissed: true }));
          // The key is passed on only when the list has gone, which would take it once more.
          if (press) setTimeout(() => view.someProp("handleKeyDown", (handle) => handle(view, press)));
        },
      },
    );
  }

  return new Plugin<Asking & Changes>({
    key,
    state: {
      init: () => ({ count: 0, latest: [] }),
      apply(change, { count, latest, ...asking }, _, state) {
        const from = triggerAtCaret(state)?.from;
        const isSame = from === asking.from;
        return {
          ...((change.getMeta(key) as Asking | undefined) ?? (isSame ? asking : isTyped(change) ? { from } : {})),
          count: count + Number(change.docChanged),
          latest: change.docChanged ? [...latest, change.mapping].slice(-mostRemembered) : latest,
        };
      },
    },
    props: {
      handleDOMEvents: {
        compositionend: (view) => void setTimeout(() => tell(view)),
        blur: (view) => void (told && view.dispatch(view.state.tr.setMeta(key, {}))),
      },
    },
    view: () => ({ update: tell, destroy: () => void (told && rules().onTyped(undefined)) }),
  });
}
