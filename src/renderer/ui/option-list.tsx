import { Check } from "lucide-react";
import { Fragment, useLayoutEffect, useRef } from "react";
import type { Option } from "./option";

interface OptionListProps<Value extends string> {
  id: string;
  label: string;
  options: readonly Option<Value>[];
  chosen: Value | null;
  /** The place of the option that Enter would choose; -1 for none. */
  active: number;
  onActivate(place: number): void;
  onChoose(value: Value): void;
}

/** How whoever has the focus names the active option. */
export const optionId = (listId: string, place: number) => (place < 0 ? undefined : `${listId}-${place}`);

/** The options of a select or combobox. The focus stays with whoever shows them. */
export function OptionList<Value extends string>(props: OptionListProps<Value>) {
  const { id, options, chosen, active } = props;
  const activeOption = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    activeOption.current?.scrollIntoView({ block: "nearest" });
  }, [active, options]);

  const hasIcons = options.some(({ icon }) => icon !== undefined);
  return (
    <div role="listbox" id={id} aria-label={props.label} className="min-h-0 scroll-py-1 overflow-y-auto p-1">
      {options.map((option, place) => (
        <Fragment key={option.value}>
          {option.group && option.group !== options[place - 1]?.group && (
            <div
              role="presentation"
              className="flex justify-between gap-2 px-2 pt-2 pb-1 text-caption text-muted-foreground"
            >
              <span aria-hidden>{option.group}</span>
              {option.groupNote}
            </div>
          )}
          <div
            ref={place === active ? activeOption : undefined}
            role="option"
            id={optionId(id, place)}
            aria-selected={option.value === chosen}
            aria-disabled={option.disabled}
            onPointerMove={() => !option.disabled && place !== active && props.onActivate(place)}
            onClick={() => !option.disabled && props.onChoose(option.value)}
            className={`flex min-h-7 items-center gap-2 rounded-sm px-2 py-1 aria-disabled:opacity-50 ${place === active ? "bg-hover" : ""}`}
          >
            {hasIcons && <span className="flex w-4 shrink-0 justify-center *:size-4">{option.icon}</span>}
            <span className="min-w-0 flex-1 wrap-anywhere">
              {option.label}
              {option.description && (
                <span className="block text-caption text-muted-foreground">{option.description}</span>
              )}
            </span>
            {option.note && <span className="shrink-0 text-caption text-muted-foreground">{option.note}</span>}
            <Check
              aria-hidden
              className={`size-4 shrink-0 text-primary ${option.value === chosen ? "" : "invisible"}`}
            />
          </div>
        </Fragment>
      ))}
    </div>
  );
}
