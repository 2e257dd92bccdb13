/*
 * Shows options to choose from, with a search field above them if asked for, and keeps the query
 * and the active place as its state. One key handler serves whichever element has the focus: the
 * search field, or the list itself when there is none. The active place is an index into the
 * filtered options, not into all of them, so it is set anew whenever the query changes.
 */
import { useId, useMemo, useState, type KeyboardEvent } from "react";
import { FoundNothing } from "./found-nothing";
import { findOptions, type Option } from "./option";
import { createTypeahead, firstPlace, placeAfterKey } from "./option-keys";
import { OptionList, optionId } from "./option-list";

interface OptionChooserProps<Value extends string> {
  name: string;
  options: readonly Option<Value>[];
  value: Value | null;
  isSearchable: boolean;
  onChoose(value: Value): void;
  /** Takes the Tab key, where nothing else stands beside the list. */
  onLeave?(): void;
}

/** The open list of whatever offers a choice, worked by pointer or keys. */
export function OptionChooser<Value extends string>(props: OptionChooserProps<Value>) {
  const { name, options, value, isSearchable, onChoose, onLeave } = props;
  const listId = useId();
  const [query, setQuery] = useState("");
  // Held in state because the typed letters live in its closure; a new one on each render would
  // forget them between two keys.
  const [typeahead] = useState(createTypeahead);
  const found = useMemo(() => findOptions(options, query), [options, query]);
  // An empty query leaves the options as they are, so this index also fits the filtered list at
  // first. It is -1 when the value is null or not among them.
  const [active, setActive] = useState(() => options.findIndex((option) => option.value === value));

  function onKeyDown(event: KeyboardEvent) {
    // Keys pressed while an input method is composing belong to it: its Enter accepts the
    // characters and must not choose an option.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Tab" && onLeave) {
      event.preventDefault();
      onLeave();
      return;
    }
    if (event.key === "Enter" || (event.key === " " && !isSearchable)) {
      event.preventDefault();
      // With -1 as the active place there is no entry, and Enter does nothing.
      if (found[active]) onChoose(found[active].value);
      return;
    }
    // In the search field Home and End move the caret through the text, not through the options.
    const isForText = isSearchable && (event.key === "Home" || event.key === "End");
    const place = isForText ? undefined : placeAfterKey(found, active, event.key);
    const typed = isSearchable ? undefined : typeahead(found, active, event);
    if (place !== undefined) event.preventDefault();
    // Compared with undefined because 0 is a real place.
    if ((place ?? typed) !== undefined) setActive((place ?? typed)!);
  }

  const focusMarks = { "aria-activedescendant": optionId(listId, active), onKeyDown };
  const list = (
    <OptionList
      id={listId}
      label={name}
      options={found}
      chosen={value}
      active={active}
      onActivate={setActive}
      onChoose={onChoose}
      focusMarks={isSearchable ? undefined : { ...focusMarks, tabIndex: 0 }}
    />
  );
  if (!isSearchable) return list;
  return (
    <>
      <input
        {...focusMarks}
        aria-controls={listId}
        role="combobox"
        aria-expanded
        aria-autocomplete="list"
        aria-label={`搜索${name}`}
        placeholder="搜索"
        spellCheck={false}
        value={query}
        onChange={(event) => {
          setQuery(event.target.value);
          // Searches with the new text itself, since `found` still belongs to the old query here.
          setActive(firstPlace(findOptions(options, event.target.value)));
        }}
        className="h-9 shrink-0 border-b border-border bg-transparent px-3 outline-none placeholder:text-muted-foreground"
      />
      {found.length > 0 ? (
        list
      ) : (
        <p className="px-3 py-4 text-center text-muted-foreground">
          <FoundNothing>没有匹配的选项</FoundNothing>
        </p>
      )}
    </>
  );
}
