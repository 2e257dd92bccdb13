/*
 * A text field for search words with a button that clears it while it holds any. The text belongs
 * to the caller: Escape and the button only ask for an empty one through `onChange`.
 */
import { Search, X } from "lucide-react";
import { useRef, type ComponentProps } from "react";
import { takesEscape } from "./escape-key";
import { IconButton } from "./icon-button";
import { TextField } from "./text-field";

interface SearchFieldProps extends Omit<
  ComponentProps<typeof TextField>,
  "icon" | "trailing" | "label" | "type" | "ref"
> {
  /** What is searched, for screen readers and as placeholder. */
  label: string;
}

/** Escape empties it first; only an empty one leaves Escape to what lies around it. */
export function SearchField({ label, value, onChange, onKeyDown, ...field }: SearchFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <TextField
      placeholder={label}
      {...field}
      {...(value !== "" && takesEscape)}
      ref={input}
      aria-label={label}
      role="searchbox"
      value={value}
      onChange={onChange}
      icon={<Search />}
      onKeyDown={(event) => {
        // While an input method is composing, Escape is meant for that and not for the text.
        if (event.key === "Escape" && value !== "" && !event.nativeEvent.isComposing) {
          event.preventDefault();
          event.stopPropagation();
          onChange("");
        }
        // Runs even after Escape has emptied the field; the caller can tell by `defaultPrevented`.
        onKeyDown?.(event);
      }}
      trailing={
        value !== "" && (
          <IconButton
            label="清空搜索"
            icon={<X />}
            size="small"
            onClick={() => {
              onChange("");
              // The button goes away with the text, and the focus would be lost with it.
              input.current?.focus();
            }}
          />
        )
      }
    />
  );
}
