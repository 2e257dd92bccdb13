import { Check } from "lucide-react";
import { Fragment, useEffect, useRef } from "react";
import type { Option } from "./option";

interface OptionListProps<Value extends string> {
  id: string;
  label: string;
  options: readonly Option<Value>[];
  chosen: Value | null;
  /** The place of the option that Enter would choose. */
  active: number;
  onActivate(place: number): void;
  onChoose(value: Value): void;
}

export const optionId = (listId: string, place: number) => `${listId}-${place}`;

/** The options of a select or combobox. The focus stays with whoever shows it, which names the active option. */
export function OptionList<Value extends string>(props: OptionListProps<Value>) {
  const { id, options, chosen, active } = props;
  const list = useRef<HTMLDivElement>(null);

  useEffect(() => {
    list.current?.querySelector(`[id="${optionId(id, active)}"]`)?.scrollIntoView({ block: "nearest" });
  }, [id, active, options]);

  return (
    <div ref={list} role="listbox" id={id} aria-label={props.label}>
      {options.map((option, place) => (
        <Fragment key={option.value}>
          {option.group && option.group !== options[place - 1]?.group && (
            <div role="presentation" className="px-2 pt-2 pb-1 text-caption text-muted-foreground">
              {option.group}
            </div>
          )}
          <div
            role="option"
            id={optionId(id, place)}
            aria-selected={option.value === chosen}
            aria-disabled={option.disabled}
            onPointerMove={() => !option.disabled && active !== place && props.onActivate(place)}
            onClick={() => !option.disabled && props.onChoose(option.value)}
            className={`flex min-h-7 cursor-default items-center gap-2 rounded-sm px-2 py-1 aria-disabled:opacity-50 ${place === active ? "bg-hover" : ""}`}
          >
            {option.icon && <span className="flex shrink-0 *:size-4">{option.icon}</span>}
            <span className="min-w-0 flex-1">
              <span className="block truncate">{option.label}</span>
              {option.description && (
                <span className="block truncate text-caption text-muted-foreground">{option.description}</span>
              )}
            </span>
            {option.value === chosen && <Check aria-hidden className="size-4 shrink-0" />}
          </div>
        </Fragment>
      ))}
    </div>
  );
}
