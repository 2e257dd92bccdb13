/*
 * Shows what a mention being typed may become, and answers the keys that the editor hands on. Each
 * new query goes to the search that the source opened on mount; its answer is narrowed, kept in
 * `found`, flattened into rows and drawn in a portal. The `asked` ref holds the question of the
 * latest query and is shared by the effect that searches and by `onKey`, so that an Enter pressed
 * ahead of the answer is settled when the answer comes. A choice or a dismissal leaves through
 * `typed`.
 */
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useStore } from "jotai";
import { Blocks, ChevronRight, FileText, Folder, FoldVertical, MessagesSquare, Plug, Target } from "lucide-react";
import {
  Fragment,
  useEffect,
  useEffectEvent,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import type { Ref } from "react";
import { createPortal } from "react-dom";
import { asFolder } from "../../../lib/paths";
import { floatingSurface } from "../../../ui/floating";
import { optionId } from "../../../ui/option-list";
import { placeBeside } from "../../../ui/place-beside";
import type { ChipRules, TypedMention } from "../../composer/chip-rules";
import { COMMANDS, mentionSources } from "./mention-sources";
import { visibleRows, type Suggestion, type SuggestionRow } from "./suggestions";

export type MentionListHandle = Pick<ChipRules, "onKey">;

interface MentionListProps {
  ref: Ref<MentionListHandle>;
  session: AgentSessionRecord;
  typed: TypedMention;
}

/**
 * One query and what has become of it. It is mutated in place and is not React state, because the
 * answer and the Enter can come in either order with no render between them.
 */
interface Question {
  /** Nothing else has been typed since. */
  isCurrent: boolean;
  /** Known a moment before it is drawn. */
  answer?: Suggestion[];
  /** Came before the answer was drawn, and takes it. */
  enter?: { press: KeyboardEvent; typed: TypedMention };
}

/**
 * The id carries the slash and the query does not: the id "/abc" is written out by the query
 * "abc".
 */
const isWritten = ({ id, isWhole }: Suggestion, query: string) => isWhole && id === `/${query}`;

/**
 * Called from both sides, by the search when its answer arrives and by `onKey` when Enter is
 * pressed; it does nothing until both are there. With nothing to choose, the press goes to
 * `dismiss`, but only while the query still stands.
 */
function takeAnswer({ isCurrent, answer, enter }: Question): void {
  if (!answer || !enter) return;
  // Whoever has pressed Enter may have written on since.
  if (answer[0] && !isWritten(answer[0], enter.typed.query)) choose(enter.typed, answer[0]);
  else if (isCurrent) enter.typed.dismiss(enter.press);
}

/**
 * Only a folder's id passes through `asFolder`; other ids go out as they are.
 */
const choose = (typed: TypedMention, { id, icon }: Suggestion) => typed.choose(icon === "folder" ? asFolder(id) : id);

const typingPauseMs = 60;
const icons = {
  file: FileText,
  folder: Folder,
  session: MessagesSquare,
  skill: Blocks,
  mcp: Plug,
  goal: Target,
  compact: FoldVertical,
};

/** What a mention may become. The focus stays in the editor, which hands the keys on. */
export function MentionList({ ref, session, typed }: MentionListProps) {
  const id = useId();
  const store = useStore();
  const source = mentionSources[typed.kind];
  // The lazy initial state opens the source at mount and not at each render. `useTypedChips` keys
  // this component by kind, so another kind mounts a new list with its own search.
  const [search] = useState(() => source.open(store, session));
  const [found, setFound] = useState<{ query: string; suggestions: Suggestion[] }>();
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  /** In an address the sign is a part of the sentence: Enter sends it, unless somebody has gone into the list. */
  const first = typed.isGuess && typed.kind === "file" ? -1 : 0;
  // May be -1, which means that no row is selected, and may exceed the rows after a folder is
  // collapsed; read `active` for drawing.
  const [selected, setSelected] = useState(first);
  const asked = useRef<Question>(undefined);
  const popup = useRef<HTMLDivElement>(null);
  const query = typed.query.toLowerCase();
  const rows = useMemo(() => visibleRows(found?.suggestions ?? [], expanded), [found, expanded]);
  // Selected 9 with only 5 rows left gives 4; with no rows it gives -1.
  const active = Math.min(selected, rows.length - 1);

  // An effect event reads the latest `typed`, `query` and `first` without making the search effect
  // run again. A guess that finds nothing closes the list, and each drawn answer starts the
  // selection over.
  const show = useEffectEvent((suggestions: Suggestion[]) => {
    if (typed.isGuess && !suggestions[0]) return typed.dismiss();
    setFound({ query, suggestions });
    setSelected(first);
  });
  /** A command begins its message. */
  const fitting = useEffectEvent((suggestions: Suggestion[]) =>
    typed.isGuess ? suggestions.filter(({ group }) => group !== COMMANDS) : suggestions,
  );
  useEffect(() => {
    const question: Question = { isCurrent: true };
    asked.current = question;
    async function ask(): Promise<void> {
      // A failed search counts as an empty answer, so that a waiting Enter is still settled and
      // the list does not stay busy.
      const found = await search(query).catch((error: unknown) => {
        console.error("[FileMention] search failed:", error);
        return [];
      });
      // Stored before any state is set, so that an Enter that comes before the next render finds
      // it.
      question.answer = fitting(found);
      // A waiting Enter takes the answer even if the query has moved on. Without one, a late
      // answer is drawn only while its query is current, or it would replace newer rows.
      if (question.enter) takeAnswer(question);
      else if (question.isCurrent) show(question.answer);
    }
    // Letters that follow each other within the pause cancel the earlier search; an empty query
    // has nothing to wait for.
    const pause = setTimeout(() => void ask(), query ? typingPauseMs : 0);
    return () => {
      question.isCurrent = false;
      // Once Enter waits on this question its search must still run: `onKey` has already reported
      // the press as taken, so it would be lost.
      if (!question.enter) clearTimeout(pause);
    };
  }, [search, query]);

  // Without `isOpen` it toggles, since `has` returns a boolean and so never equals undefined. It
  // returns false when nothing changes, which leaves an arrow key to the editor.
  function expand(row: SuggestionRow | undefined, isOpen?: boolean): boolean {
    if (!row?.children || expanded.has(row.id) === isOpen) return false;
    const next = new Set(expanded);
    // `delete` tells whether the row was open, so a closed one is added.
    if (!next.delete(row.id)) next.add(row.id);
    setExpanded(next);
    return true;
  }

  // Returns true when the list has used the key, and false when the editor should go on with it.
  // The order of the branches matters: an Enter on outdated rows must be caught before any of them
  // can be chosen.
  function onKey(press: KeyboardEvent): boolean {
    const { key, keyCode, isComposing, shiftKey, ctrlKey, metaKey, altKey } = press;
    // Browsers report keyCode 229 for a key that an input method is handling; such keys and those
    // with modifiers are not for the list.
    if (isComposing || keyCode === 229 || shiftKey || ctrlKey || metaKey || altKey) return false;
    // With nothing selected the first row stands in, so Tab can still choose it.
    const row = rows[Math.max(active, 0)];
    // The steps wrap around: with 3 rows, down from 2 gives (2 + 1 + 3) % 3 = 0, and up from -1
    // counts from 0 and gives 2.
    const step = { ArrowUp: -1, ArrowDown: 1 }[key];
    if (key === "Escape") typed.dismiss();
    else if (key === "Enter" && selected < 0) {
      typed.dismiss();
      return false;
    } else if (key === "Enter" && found?.query !== query) {
      // The drawn rows answer an older query, so the press is left with the current question and
      // taken at once if its answer is already known.
      asked.current!.enter = { press, typed };
      takeAnswer(asked.current!);
    } else if (!row) return false;
    else if (key === "Enter" && isWritten(row, query)) {
      typed.dismiss();
      return false;
    } else if (step) setSelected((Math.max(active, step < 0 ? 0 : -1) + step + rows.length) % rows.length);
    else if (key === "Tab" && row.icon === "folder") expand(row);
    else if (key === "Enter" || key === "Tab") choose(typed, row);
    else return (key === "ArrowRight" || key === "ArrowLeft") && expand(row, key === "ArrowRight");
    return true;
  }
  // Without a dependency list the handle is renewed after each render, so keys meet the current
  // rows and selection.
  useImperativeHandle(ref, () => ({ onKey }));

  // Measured and placed before the browser paints, and again whenever the rows change, because
  // they change the height.
  useLayoutEffect(() => {
    const element = popup.current;
    if (!element) return;
    function place(): void {
      const { left, top, bottom } = typed.locate();
      const size = { width: element!.offsetWidth, height: element!.offsetHeight };
      const sign = { left: left - 12, top, width: size.width, height: bottom - top };
      const at = placeBeside(sign, size, { width: window.innerWidth, height: window.innerHeight }, "top");
      Object.assign(element!.style, { left: `${at.left}px`, top: `${at.top}px` });
    }
    place();
    window.addEventListener("resize", place);
    return () => window.removeEventListener("resize", place);
  }, [typed, rows]);

  // Screen readers follow the focus, which stays in the editor.
  useLayoutEffect(() => {
    // The attributes go on whichever element holds the focus, and the cleanup takes them off that
    // same element.
    const field = document.activeElement;
    const option = document.getElementById(optionId(id, active) ?? "");
    if (!field || !option) return;
    option.scrollIntoView({ block: "nearest" });
    field.setAttribute("aria-controls", id);
    field.setAttribute("aria-activedescendant", option.id);
    return () => ["aria-controls", "aria-activedescendant"].forEach((name) => field.removeAttribute(name));
  }, [id, active, rows]);

  // Nothing is drawn before the first answer. Later the old rows stay, marked busy, until the next
  // one comes.
  if (!found) return null;
  // Preventing the default of mousedown keeps a click from moving the focus out of the editor. A
  // first click on a row with children expands it, and the second click of a double click chooses
  // it.
  return createPortal(
    <div
      ref={popup}
      data-riziro-mention-popup={typed.kind}
      onMouseDown={(event) => event.preventDefault()}
      className={`${floatingSurface} fixed flex max-h-[min(--spacing(84),50vh)] w-104 max-w-[calc(100vw-var(--spacing)*4)] animate-appear flex-col`}
    >
      <div
        role="listbox"
        id={id}
        aria-label={source.label}
        aria-busy={found.query !== query}
        className="min-h-0 scroll-pt-8 scroll-pb-1 overflow-y-auto p-1"
      >
        {rows.map((row, place) => (
          <Fragment key={`${row.group}:${row.id}`}>
            {row.group !== rows[place - 1]?.group && (
              <div aria-hidden className="px-2 pt-1.5 pb-1 text-caption text-muted-foreground">
                {row.group}
              </div>
            )}
            <div
              role="option"
              id={optionId(id, place)}
              aria-selected={place === active}
              title={row.icon === "session" || row.id === row.label ? undefined : row.id}
              style={{ paddingLeft: `calc(var(--spacing) * ${2 + 4 * row.depth})` }}
              onPointerMove={() => setSelected(place)}
              onClick={({ detail }) => (row.children && detail < 2 ? expand(row) : choose(typed, row))}
              className="flex h-7 cursor-default items-center gap-1.5 rounded-sm pr-2 aria-selected:bg-hover"
            >
              <RowContent row={row} isOpen={expanded.has(row.id)} isActive={place === active} />
            </div>
          </Fragment>
        ))}
        {rows.length === 0 && <p className="px-2 py-1 text-muted-foreground">{source.emptyText}</p>}
      </div>
      {rows.length > 0 && (
        <p className="border-t border-border px-3 py-1.5 text-caption text-muted-foreground">
          Esc 关闭 · {first < 0 ? "Tab" : "Enter"} 选中
        </p>
      )}
    </div>,
    document.body,
  );
}

function RowContent({ row, isOpen, isActive }: { row: SuggestionRow; isOpen: boolean; isActive: boolean }) {
  const Icon = icons[row.icon];
  return (
    <>
      <Icon aria-hidden className="size-4 shrink-0 text-muted-foreground" />
      <span className="min-w-0 one-line">{row.label}</span>
      <span className="min-w-0 flex-1 one-line text-caption text-muted-foreground">{row.description}</span>
      {row.children && (
        <span className="flex shrink-0 items-center gap-1 text-caption text-muted-foreground">
          {isActive && (isOpen ? "Tab 折叠" : "Tab 展开")}
          <ChevronRight aria-hidden className={`size-3.5 transition-transform ${isOpen ? "rotate-90" : ""}`} />
        </span>
      )}
    </>
  );
}
