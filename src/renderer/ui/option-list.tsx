import { Check } from "lucide-react";
import { Fragment, useLayoutEffect, useRef, type ComponentProps } from "react";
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
  /** For a list that has the focus itself: only then do screen readers follow the active option. */
  focusMarks?: Pick<ComponentProps<"div">, "tabIndex" | "aria-activedescendant" | "onKeyDown">;
}

/** How whoever has the focus names the active option. */
export const optionId = (listId: string, place: number) => (place < 0 ? undefined : `${listId}-${place}`);

/** The options of a select or combobox. The focus never goes to one of them. */
export function OptionList<Value extends string>(props: OptionListProps<Value>) {
  const { id, options, chosen, active } = props;
  const activeOption = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    activeOption.current?.scrollIntoView({ block: "nearest" });
  }, [active, options]);

  const hasIcons = options.some(({ icon }) => icon !== undefined);
  return (
    <div
      role="listbox"
      id={id}
      aria-label={props.label}
      {...props.focusMarks}
      className="min-h-0 scroll-py-1 overflow-y-auto p-1 outline-none"
    >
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
            <span className="flex min-w-0 flex-1 flex-wrap items-baseline gap-x-2 wrap-anywhere">
              <span className="min-w-0 flex-1">{option.label}</span>
              {option.note && <span className="shrink-0 text-caption text-muted-foreground">{option.note}</span>}
              {/* Below both, so that all descriptions are equally wide. */}
              {option.description && (
                <span className="w-full text-caption text-muted-foreground">{option.description}</span>
              )}
            </span>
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
