/*
 * Joins a text field to a floating list of suggestions while the focus stays in the field. Typing
 * passes the text on and filters the list; opening by click or arrow shows it without that filter.
 * One index, active, is shared by the keys, the pointer and the attribute that tells screen
 * readers which option is meant. Choosing closes the list and hands over the option's value.
 */
import { Popover } from "radix-ui";
import { useId, useMemo, useRef, useState, type KeyboardEvent, type RefObject } from "react";
import { floatingSurface } from "./floating";
import { findOptions, type Option } from "./option";
import { placeAfterKey } from "./option-keys";
import { OptionList, optionId } from "./option-list";
import { TextField, type TextFieldProps } from "./text-field";

interface ComboboxProps extends Omit<TextFieldProps, "ref" | "role"> {
  suggestions: readonly Option[];
  /** Gets the `value` of a suggestion. When absent, the field does. */
  onChoose?(value: string): void;
  /** Suggestions come only to who types, or asks with the arrow. */
  isQuiet?: boolean;
  inputRef?: RefObject<HTMLInputElement | null>;
}

/** A text field that offers what people often want to write there, and takes anything else too. */
export function Combobox({
  suggestions,
  onChoose,
  isQuiet = false,
  inputRef,
  value,
  onChange,
  onKeyDown,
  onBlur,
  ...field
}: ComboboxProps) {
  const listId = useId();
  const ownRef = useRef<HTMLInputElement>(null);
  const input = inputRef ?? ownRef;
  // The input's parent is what the list lines up with, and a press in it does not count as
  // outside. It needs the input mounted, so call it from handlers and measurements, not while
  // rendering.
  const boxOf = () => input.current!.parentElement!;
  const box = useRef({ getBoundingClientRect: () => boxOf().getBoundingClientRect() });
  const [isOpen, setIsOpen] = useState(false);
  const [isTyped, setIsTyped] = useState(false);
  // A place in found; -1 means no option, and found[-1] is undefined, so Enter is then left to the
  // form and the caller's onKeyDown.
  const [active, setActive] = useState(-1);
  // Until something is typed after opening, the value does not filter: a field that already holds
  // a choice still offers the others.
  const found = useMemo(() => findOptions(suggestions, isTyped ? value : ""), [suggestions, isTyped, value]);
  const isShown = isOpen && found.length > 0;

  function open() {
    setIsTyped(false);
    setActive(suggestions.findIndex((option) => option.value === value));
    setIsOpen(true);
  }
  function choose(next: string) {
    setIsOpen(false);
    (onChoose ?? onChange)(next);
  }
  function takeKey(event: KeyboardEvent<HTMLInputElement>) {
    // While an input method composes, Enter and the arrows pick its candidates and must not reach
    // the list.
    if (event.nativeEvent.isComposing) return;
    // Also the case when typing has matched nothing: ArrowDown then opens again without the
    // filter.
    if (!isShown) {
      if (event.key === "ArrowDown") open();
    } else if (event.key === "Enter" && found[active]) {
      event.preventDefault();
      choose(found[active].value);
    } else if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      event.preventDefault();
      setActive(placeAfterKey(found, active, event.key) ?? -1);
    }
  }

  return (
    <Popover.Root open={isShown} onOpenChange={setIsOpen}>
      <Popover.Anchor virtualRef={box} />
      <TextField
        {...field}
        ref={input}
        value={value}
        role="combobox"
        aria-expanded={isShown}
        aria-autocomplete="list"
        aria-controls={isShown ? listId : undefined}
        aria-activedescendant={isShown ? optionId(listId, active) : undefined}
        onChange={(text) => {
          onChange(text);
          setIsTyped(true);
          // The list is about to change, and the old place could point at a different option.
          setActive(-1);
          setIsOpen(true);
        }}
        onClick={() => !isOpen && !isQuiet && open()}
        onKeyDown={(event) => {
          // Comes first, so that the caller can tell from defaultPrevented that the list has used
          // the key.
          takeKey(event);
          onKeyDown?.(event);
        }}
        onBlur={(event) => {
          setIsOpen(false);
          onBlur?.(event);
        }}
      />
      <Popover.Portal>
        <Popover.Content
          align="start"
          sideOffset={4}
          collisionPadding={8}
          role="presentation"
          onOpenAutoFocus={(event) => event.preventDefault()}
          onCloseAutoFocus={(event) => event.preventDefault()}
          onInteractOutside={(event) => boxOf().contains(event.target as Node) && event.preventDefault()}
          // The field keeps the focus while the pointer chooses.
          onMouseDown={(event) => event.preventDefault()}
          className={`${floatingSurface} flex max-h-[min(var(--radix-popover-content-available-height,280px),280px)] w-(--radix-popover-trigger-width) origin-(--radix-popover-content-transform-origin) flex-col`}
        >
          <OptionList
            id={listId}
            label="建议"
            options={found}
            chosen={value}
            active={active}
            onActivate={setActive}
            onChoose={choose}
          />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}
