/*
 * Holds the text field of a draft, first as a plain textarea and then as the full editor once its
 * code has loaded. Both work on the same `draft` atom, so the text survives the exchange; focus,
 * selection and the way the text came in are passed on through `legacy`. The handle given to the
 * parent works in either phase, going to the editor if there is one and to the atom otherwise. A
 * new store, draft or `isRich` destroys the editor and mounts another.
 */
import { chipText } from "@riziro/shared/quotes";
import { useAtom, useStore } from "jotai";
import {
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import type { Ref, RefObject } from "react";
import { flushSync } from "react-dom";
import type { DraftAtom } from "./draft";
import type { EditorSetting, MountedEditor, mountEditor } from "./editor/mount-editor";
import { useFieldHeights } from "./field-heights";
import { fieldMarks, handOver, isEnter, meaningOfEnter, type FieldState, type WritingRules } from "./writing-rules";

export type WritingHandle = Pick<MountedEditor, "focus" | "flush" | "insertChips" | "exchangeQuote" | "insertText">;

interface WritingFieldProps extends FieldState {
  ref: Ref<WritingHandle>;
  draft: DraftAtom;
  isRich: boolean;
  rules: WritingRules;
}

/** What one field leaves to the one that takes its place. */
type Legacy = Pick<EditorSetting, "selected" | "isTyped"> & { hadFocus: boolean };

/**
 * Kept for the life of the module, so that fields created after the first load start with the
 * editor at once.
 */
let loadedEditor: { mountEditor: typeof mountEditor } | undefined;

/** Whoever moves through tabs or lists with the keys keeps the focus there. */
const mayTakeFocus = () => !document.querySelector(":focus-visible");

/** The editor is heavy and comes a moment after the window. Until then a plain field takes the keys. */
export function WritingField({ ref, draft, isRich, rules, label, placeholder, isDisabled }: WritingFieldProps) {
  const store = useStore();
  const [code, setCode] = useState(loadedEditor);
  const place = useRef<HTMLDivElement>(null);
  const standIn = useRef<HTMLTextAreaElement>(null);
  const isComposing = useRef(false);
  // False when the last change was a paste, a drop or another of the browser's `insertFrom…`
  // kinds.
  const isTyped = useRef(false);
  const editor = useRef<MountedEditor>(null);
  const legacy = useRef<Legacy>(null);
  // The editor outlives many renders. Through this it reads the latest rules, and new rules need
  // not be a dependency that would mount it anew.
  const currentRules = useEffectEvent(() => rules);
  const state = useMemo(() => ({ ...(label && { label }), placeholder, isDisabled }), [label, placeholder, isDisabled]);
  const currentState = useEffectEvent(() => state);
  const heights = useFieldHeights();

  useImperativeHandle(
    ref,
    () => ({
      focus: () => (editor.current ?? standIn.current)?.focus(),
      // The plain field has nothing to flush, as it writes each change straight to the atom.
      flush: () => editor.current?.flush(),
      insertText(text) {
        if (editor.current) editor.current.insertText(text);
        else store.set(draft, store.get(draft) + text);
      },
      insertChips(chips) {
        // The blank after the chips is part of the format: `exchangeQuote` looks for it when it
        // takes a quote out.
        if (editor.current) editor.current.insertChips(chips);
        else store.set(draft, `${store.get(draft)}${chips.map(chipText).join(" ")} `);
      },
      exchangeQuote(before, after) {
        if (editor.current) return editor.current.exchangeQuote(before, after);
        // Takes out the first match only. Without `before` nothing is removed, and without `after`
        // nothing is added; a new quote goes to the end, not to the place of the old one.
        const rest = before ? store.get(draft).replace(`${chipText({ quote: before })} `, "") : store.get(draft);
        store.set(draft, after ? `${rest}${chipText({ quote: after })} ` : rest);
      },
    }),
    [store, draft],
  );

  const replaceStandIn = useCallback(() => {
    // Replacing the textarea in the middle of a composition would break off the input method's
    // work, so `onComposing` tries again when that ends.
    if (!loadedEditor || !standIn.current || isComposing.current) return;
    const { selectionStart: from, selectionEnd: to } = standIn.current;
    const hadFocus = document.activeElement === standIn.current;
    // Must be filled before the state changes, since `flushSync` removes the textarea and runs the
    // layout effect that reads this.
    legacy.current = { hadFocus, selected: { from, to }, isTyped: isTyped.current };
    // In one step, so that no key falls between the two.
    flushSync(() => setCode(loadedEditor));
  }, []);

  useEffect(() => {
    import("./editor/mount-editor").then(
      (loaded) => {
        loadedEditor = loaded;
        replaceStandIn();
      },
      (error: unknown) => console.error("[输入框] 编辑器加载失败:", error),
    );
  }, [replaceStandIn]);

  function onComposing(isOn: boolean): void {
    isComposing.current = isOn;
    // The timer lets the browser's events for the end of the composition finish, so that the last
    // text reaches the draft first.
    if (!isOn) setTimeout(replaceStandIn);
  }

  useLayoutEffect(() => {
    if (!code) return;
    // With no predecessor, `mayTakeFocus` decides about the focus.
    const { hadFocus = mayTakeFocus(), ...left } = legacy.current ?? {};
    const mounted = code.mountEditor(place.current!, {
      store,
      draft,
      isRich,
      ...left,
      rules: () => currentRules(),
      state: () => currentState(),
    });
    editor.current = mounted;
    if (hadFocus) mounted.focus();
    return () => {
      // Asked before `destroy`. Selection and `isTyped` are left out, as they described the
      // textarea's text.
      legacy.current = { hadFocus: mounted.hasFocus() };
      editor.current = null;
      mounted.destroy();
    };
  }, [code, store, draft, isRich]);

  // Stands after the mounting effect, because layout effects run in order and `editor.current`
  // must be set by then.
  useLayoutEffect(() => editor.current?.show(state), [state]);

  return (
    <div style={heights} className="riziro-writing mx-1 mt-2 max-h-[40vh] overflow-y-auto px-3 py-1 text-reading">
      {code ? (
        <div ref={place} />
      ) : (
        <StandIn
          ref={standIn}
          onInput={(kind) => (isTyped.current = !kind.startsWith("insertFrom"))}
          onComposing={onComposing}
          draft={draft}
          rules={rules}
          {...state}
        />
      )}
    </div>
  );
}

interface StandInProps extends FieldState, Pick<WritingFieldProps, "draft" | "rules"> {
  ref: RefObject<HTMLTextAreaElement | null>;
  /** An input method begins or ends its work. */
  onComposing(isOn: boolean): void;
  /** How the text has changed, as the browser calls it. */
  onInput(kind: string): void;
}

function StandIn({ ref, onComposing, onInput, draft, rules, ...state }: StandInProps) {
  const [text, setText] = useAtom(draft);

  useLayoutEffect(() => {
    const field = ref.current!;
    field.setSelectionRange(field.value.length, field.value.length);
    if (mayTakeFocus()) field.focus();
  }, [ref]);

  return (
    <textarea
      ref={ref}
      {...fieldMarks(state)}
      placeholder={state.placeholder}
      readOnly={state.isDisabled}
      spellCheck={false}
      value={text}
      onChange={({ target, nativeEvent }) => {
        // A change without an `inputType` is reported as an empty kind, which counts as typed.
        onInput((nativeEvent as InputEvent).inputType ?? "");
        setText(target.value);
      }}
      onCompositionStart={() => onComposing(true)}
      onCompositionEnd={() => onComposing(false)}
      onKeyDown={({ nativeEvent: press, currentTarget: field }) => {
        const before = field.value.slice(0, field.selectionStart);
        // Any meaning other than "send" is left to the browser.
        if (!isEnter(press) || meaningOfEnter(press, rules.sendWithCmdEnter, before) !== "send") return;
        press.preventDefault();
        rules.onSubmit();
      }}
      onPaste={(event) => {
        const { clipboardData } = event;
        // What the view has taken must not land in the text as well.
        if (handOver(clipboardData, clipboardData.getData("text/plain"), rules)) event.preventDefault();
      }}
      className="block field-sizing-content w-full resize-none bg-transparent outline-none placeholder:text-muted-foreground"
    />
  );
}
