/*
 * Draws items as a listbox in which selecting and focusing go together. Clicks, arrow keys and
 * typed letters all end in `select`, which reports the value and moves the focus to that item. The
 * caller holds the selection and has to pass it back as `value` for it to show. Enter and a double
 * click go to `onOpen` instead.
 */
import { Fragment, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import type { Option } from "./option";
import { createTypeahead, placeAfterKey } from "./option-keys";
import { Tooltip } from "./tooltip";

interface SelectionListProps<Value extends string> {
  label: string;
  /**
   * Items of one group have to stand together: a heading is drawn wherever the group differs from
   * the item before, so the order A, B, A would show A twice.
   */
  items: readonly (Option<Value> & { trailing?: ReactNode })[];
  value: Value | null;
  /** The selection moves with the arrow keys too, so it must be cheap to follow. */
  onChange(value: Value): void;
  /** Enter or a double click. */
  onOpen?(value: Value): void;
  /** Stands in the place of the items when there are none. */
  empty: ReactNode;
}

/** A list of things of which one is selected. */
export function SelectionList<Value extends string>({ items, value, ...props }: SelectionListProps<Value>) {
  const list = useRef<HTMLDivElement>(null);
  // React calls this function once and keeps the typeahead that it returns, so the same one serves
  // every key.
  const [typeahead] = useState(createTypeahead);
  const selected = items.findIndex((item) => item.value === value);
  // The one item that Tab reaches: the selected one, or else the first that is not disabled. If
  // all are disabled it is -1, and Tab passes them by.
  const entrance = selected >= 0 ? selected : items.findIndex(({ disabled }) => !disabled);

  function select(place: number) {
    props.onChange(items[place]!.value);
    // Places count options only. The group headings lie between them in the page but have no such
    // role, so they do not shift the count.
    list.current?.querySelectorAll<HTMLElement>("[role=option]")[place]?.focus();
  }
  function onKeyDown(event: KeyboardEvent) {
    // Without a selection there is nothing to open, and Enter goes on to the lookups below like
    // other keys.
    if (event.key === "Enter" && selected >= 0) {
      event.preventDefault();
      props.onOpen?.(items[selected]!.value);
      return;
    }
    // Place 0 is a valid answer, so only a missing one may pass the key on to the typeahead.
    const place = placeAfterKey(items, selected, event.key) ?? typeahead(items, selected, event);
    // A key that leads nowhere keeps its usual effect in the browser.
    if (place === undefined) return;
    event.preventDefault();
    select(place);
  }

  // Has to come after the hooks, which React expects in the same number at each drawing.
  if (items.length === 0) return props.empty;
  return (
    <div ref={list} role="listbox" aria-label={props.label} onKeyDown={onKeyDown} className="flex flex-col gap-px p-1">
      {items.map((item, place) => (
        <Fragment key={item.value}>
          {item.group && item.group !== items[place - 1]?.group && (
            <div aria-hidden className="px-2 pt-3 pb-1 text-caption text-muted-foreground first:pt-1">
              {item.group}
            </div>
          )}
          <Tooltip>
            <div
              role="option"
              tabIndex={place === entrance ? 0 : -1}
              aria-selected={place === selected}
              aria-disabled={item.disabled}
              onClick={() => !item.disabled && select(place)}
              onDoubleClick={() => !item.disabled && props.onOpen?.(item.value)}
              className="flex min-h-8 items-center gap-2.5 rounded-md px-2 py-2 text-control transition-colors -outline-offset-2 not-aria-selected:live:hover:bg-hover aria-disabled:opacity-50 aria-selected:bg-selected"
            >
              {item.icon && <span className="flex shrink-0 text-muted-foreground *:size-4">{item.icon}</span>}
              <span className="flex min-w-0 flex-1 flex-col gap-2">
                <span className="one-line">{item.label}</span>
                {item.description && (
                  <span className="one-line text-caption text-muted-foreground">{item.description}</span>
                )}
              </span>
              {item.trailing}
            </div>
          </Tooltip>
        </Fragment>
      ))}
    </div>
  );
}
