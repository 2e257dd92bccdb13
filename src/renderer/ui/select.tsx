import { ChevronDown } from "lucide-react";
import { Popover } from "radix-ui";
import { useId, useRef, useState, type KeyboardEvent } from "react";
import { Field, type FieldText } from "./field";
import { fieldBox } from "./field-box";
import { findOptions, moveInOptions, type Option } from "./option";
import { OptionList, optionId } from "./option-list";
import { Spinner } from "./spinner";

/** From so many options on, people rather type than scroll. */
const longList = 12;

interface SelectProps<Value extends string> extends FieldText {
  /** For a select that nothing visible names. */
  "aria-label"?: string;
  options: readonly Option<Value>[];
  value: Value | null;
  onChange(value: Value): void;
  placeholder?: string;
  disabled?: boolean;
  isBusy?: boolean;
}

/** One of several options, which show when it is opened. A long list can be searched. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  const { options, value, placeholder = "请选择", disabled, isBusy = false } = props;
  const [isOpen, setIsOpen] = useState(false);
  const chosen = options.find((option) => option.value === value);

  return (
    <Field label={props.label} description={props.description} error={props.error} name={props["aria-label"]}>
      {(marks, name) => (
        <Popover.Root open={isOpen} onOpenChange={(open) => setIsOpen(open && !isBusy)}>
          <Popover.Trigger
            {...marks}
            role="combobox"
            aria-label={props["aria-label"]}
            aria-expanded={isOpen}
            aria-haspopup="listbox"
            aria-busy={isBusy || undefined}
            disabled={disabled}
            onKeyDown={(event) => {
              if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
              event.preventDefault();
              setIsOpen(!isBusy);
            }}
            className={fieldBox({ lines: "one", className: "text-left" })}
          >
            {chosen?.icon && <span className="flex shrink-0 *:size-4">{chosen.icon}</span>}
            <span className={`min-w-0 flex-1 truncate ${chosen ? "" : "text-muted-foreground"}`}>
              {chosen?.label ?? placeholder}
            </span>
            <span className="flex shrink-0 text-muted-foreground *:size-4">
              {isBusy ? <Spinner /> : <ChevronDown aria-hidden />}
            </span>
          </Popover.Trigger>
          <Popover.Portal>
            <Popover.Content
              align="start"
              sideOffset={4}
              collisionPadding={8}
              className="z-50 flex max-h-[min(var(--radix-popover-content-available-height),360px)] max-w-(--radix-popover-content-available-width) min-w-(--radix-popover-trigger-width) animate-appear flex-col rounded-lg bg-popover text-control text-foreground shadow-floating outline-none"
            >
              <Choice
                name={name}
                options={options}
                value={value}
                onChoose={(next) => {
                  setIsOpen(false);
                  if (next !== value) props.onChange(next);
                }}
              />
            </Popover.Content>
          </Popover.Portal>
        </Popover.Root>
      )}
    </Field>
  );
}

interface ChoiceProps<Value extends string> {
  name: string;
  options: readonly Option<Value>[];
  value: Value | null;
  onChoose(value: Value): void;
}

function Choice<Value extends string>({ name, options, value, onChoose }: ChoiceProps<Value>) {
  const listId = useId();
  const [query, setQuery] = useState("");
  const found = findOptions(options, query);
  const [active, setActive] = useState(() => found.findIndex((option) => option.value === value));
  const typed = useRef({ text: "", at: 0 });

  function move(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return;
    const direction = ({ ArrowDown: "next", ArrowUp: "previous", Home: "first", End: "last" } as const)[event.key];
    if (direction && !(query && (event.key === "Home" || event.key === "End"))) {
      event.preventDefault();
      setActive(moveInOptions(found, active, direction));
    } else if (event.key === "Enter" || (event.key === " " && !isLong)) {
      event.preventDefault();
      const option = found[active];
      if (option && !option.disabled) onChoose(option.value);
    } else if (!isLong && event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey) {
      // Letters typed in quick succession lead to the option that begins with them.
      const isQuick = event.timeStamp - typed.current.at < 700;
      typed.current = { text: (isQuick ? typed.current.text : "") + event.key.toLowerCase(), at: event.timeStamp };
      const place = found.findIndex(
        (option) => !option.disabled && option.label.toLowerCase().startsWith(typed.current.text),
      );
      if (place >= 0) setActive(place);
    }
  }

  const isLong = options.length >= longList;
  const focusMarks = {
    "aria-controls": listId,
    "aria-activedescendant": active >= 0 ? optionId(listId, active) : undefined,
    onKeyDown: move,
  };
  return (
    <>
      {isLong && (
        <input
          {...focusMarks}
          role="combobox"
          aria-expanded
          aria-autocomplete="list"
          aria-label={`搜索${name}`}
          placeholder="搜索"
          spellCheck={false}
          value={query}
          onChange={(event) => {
            setQuery(event.target.value);
            setActive(moveInOptions(findOptions(options, event.target.value), -1, "first"));
          }}
          className="h-9 shrink-0 border-b border-border bg-transparent px-3 outline-none placeholder:text-muted-foreground"
        />
      )}
      <div {...(!isLong && { ...focusMarks, tabIndex: 0 })} className="min-h-0 flex-1 overflow-y-auto p-1 outline-none">
        <OptionList
          id={listId}
          label={name}
          options={found}
          chosen={value}
          active={active}
          onActivate={setActive}
          onChoose={onChoose}
        />
        {found.length === 0 && <p className="px-2 py-3 text-center text-muted-foreground">没有匹配的选项</p>}
      </div>
    </>
  );
}
