/*
 * Shows the chosen option on a button and opens the list of options in a popover. Whether it is
 * open is kept here, while the value belongs to the caller. A choice comes back from
 * `OptionChooser`, closes the popover and is passed on if it differs. The number of options
 * decides whether the list can be searched and whether the button reserves room for its longest
 * label.
 */
import { ChevronsUpDown } from "lucide-react";
import { Popover } from "radix-ui";
import { useState } from "react";
import { leaveEscapeToText } from "./escape-key";
import { Field, type FieldText } from "./field";
import { fieldBox } from "./field-box";
import { floatingSurface } from "./floating";
import type { Option } from "./option";
import { OptionChooser } from "./option-chooser";
import { Spinner } from "./spinner";
import { Tooltip } from "./tooltip";

/** From so many options on, people rather type than scroll. */
const longList = 12;

interface SelectProps<Value extends string> extends FieldText {
  /** For a select that nothing visible names. */
  "aria-label"?: string;
  options: readonly Option<Value>[];
  value: Value | null;
  /**
   * Not called when the option that is already chosen is picked again.
   */
  onChange(value: Value): void;
  placeholder?: string;
  disabled?: boolean;
  isBusy?: boolean;
}

/** One of several options, which show when it is opened. A long list can be searched. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  // `isBusy` refuses to open the list but leaves the button its focus, which `disabled` would take
  // away.
  const { options, value, placeholder = "请选择", disabled, isBusy = false } = props;
  const [isOpen, setIsOpen] = useState(false);
  // Undefined for null and also for a value that is no longer offered; the placeholder then shows
  // in muted colour, without an icon.
  const chosen = options.find((option) => option.value === value);
  const text = chosen?.label ?? placeholder;

  return (
    <Field
      id={props.id}
      label={props.label}
      description={props.description}
      error={props.error}
      name={props["aria-label"]}
    >
      {(marks, name) => (
        <Popover.Root open={isOpen} onOpenChange={(open) => setIsOpen(open && !isBusy)}>
          <Tooltip>
            <Popover.Trigger
              {...marks}
              role="combobox"
              aria-label={props["aria-label"]}
              aria-expanded={isOpen}
              aria-haspopup="listbox"
              aria-busy={isBusy || undefined}
              disabled={disabled}
              onKeyDown={(event) => {
                // Enter and Space need nothing here, since the browser turns them into a click on
                // the button, and the trigger answers that.
                if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
                // The arrow keys would scroll the page as well.
                event.preventDefault();
                // This goes past `onOpenChange`, so being busy has to be checked here again.
                setIsOpen(!isBusy);
              }}
              className={fieldBox({ lines: "one", isChoice: true })}
            >
              {chosen?.icon && <span className="flex shrink-0 *:size-4">{chosen.icon}</span>}
              <span className="grid min-w-0 flex-1">
                <span className={`one-line ${chosen ? "" : "text-muted-foreground"}`}>{text}</span>
                <WidestLabel options={options} />
              </span>
              <span className="flex shrink-0 text-muted-foreground *:size-3.5">
                {isBusy ? <Spinner /> : <ChevronsUpDown aria-hidden />}
              </span>
            </Popover.Trigger>
          </Tooltip>
          <Popover.Portal>
            <Popover.Content
              align="start"
              sideOffset={4}
              collisionPadding={8}
              onEscapeKeyDown={leaveEscapeToText}
              role="presentation"
              className={`${floatingSurface} flex max-h-[min(var(--radix-popover-content-available-height,360px),360px)] max-w-[min(var(--radix-popover-content-available-width),max(var(--radix-popover-trigger-width),360px))] min-w-(--radix-popover-trigger-width) origin-(--radix-popover-content-transform-origin) flex-col`}
            >
              <OptionChooser
                isSearchable={options.length >= longList}
                name={name}
                options={options}
                value={value}
                onLeave={() => setIsOpen(false)}
                onChoose={(next) => {
                  setIsOpen(false);
                  // `value` is still the former one here, so picking it again only closes the
                  // list.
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

/** Keeps the width the same whatever is chosen, where the width follows the text. */
function WidestLabel({ options }: { options: readonly Option[] }) {
  // From 12 options on no room is reserved, and the width may change with the choice.
  if (options.length >= longList) return null;
  // Counts characters, not drawn width, and the first of equally long labels wins: "One", "Three",
  // "Seven" gives "Three". It is laid out invisibly and without height in the same grid as the
  // shown text, so the column gets at least its width.
  const widest = options.reduce((longest, { label }) => (label.length > longest.length ? label : longest), "");
  return (
    <span aria-hidden className="invisible h-0 one-line">
      {widest}
    </span>
  );
}
