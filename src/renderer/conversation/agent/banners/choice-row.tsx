import { useEffect, useRef, type ComponentProps, type ReactNode } from "react";

interface ChoiceRowProps extends Omit<ComponentProps<"button">, "children"> {
  /** The key that chooses it. */
  number: number;
  icon?: ReactNode;
  label: string;
  description?: string;
  descriptionClass?: string;
  /** The arrows stand on it. */
  isFocused: boolean;
  /** The keys come to it as long as the arrows stand nowhere. */
  isEntrance?: boolean;
  isSelected: boolean;
}

interface ChoiceListProps extends ComponentProps<"div"> {
  hasSeveral?: boolean;
}

/** The numbered answers of a banner. Screen readers leave arrows and digits to a list, and would keep them for buttons. */
export function ChoiceList({ hasSeveral, ...list }: ChoiceListProps) {
  return <div role="listbox" aria-multiselectable={hasSeveral} {...list} />;
}

/** One of the answers. The banner has the keys. */
export function ChoiceRow({
  number,
  icon,
  label,
  description,
  descriptionClass,
  isFocused,
  isEntrance = false,
  isSelected,
  className,
  ...button
}: ChoiceRowProps) {
  const row = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    const focused = document.activeElement!;
    const banner = row.current!.closest("[data-request-banner]")!;
    const hasKeys = focused === banner || (focused.matches("[data-choice]") && banner.contains(focused));
    if ((isFocused || isEntrance) && hasKeys) row.current!.focus();
  }, [isFocused, isEntrance]);
  return (
    <button
      ref={row}
      type="button"
      role="option"
      aria-selected={isSelected}
      tabIndex={isFocused || isEntrance ? 0 : -1}
      data-choice={isFocused ? "current" : ""}
      {...button}
      className={`flex items-start gap-2.5 rounded-md border px-2.5 py-1.5 text-start transition-colors aria-disabled:opacity-50 ${isSelected ? "border-primary/40 bg-primary-soft" : "border-border live:hover:bg-hover live:active:bg-pressed"} ${className ?? ""}`}
    >
      <span
        className={`mt-px flex size-4.5 shrink-0 items-center justify-center rounded-xs text-caption tabular-nums ${isSelected ? "bg-primary text-primary-foreground" : "bg-foreground/7 text-muted-foreground"}`}
      >
        {number}
      </span>
      {icon && <span className="mt-0.5 flex shrink-0 text-muted-foreground *:size-4">{icon}</span>}
      <span className="flex min-w-0 flex-1 flex-wrap items-baseline gap-x-2.5 wrap-anywhere">
        <span className="font-medium">{label}</span>
        {description && (
          <span className={`text-caption text-muted-foreground ${descriptionClass ?? ""}`}>{description}</span>
        )}
      </span>
    </button>
  );
}

/** Where an arrow or a digit leads among so many rows; the arrows go round. */
export function rowAfterKey(key: string, row: number, count: number): number | undefined {
  if (key === "ArrowDown") return (row + 1) % count;
  if (key === "ArrowUp") return (Math.max(row, 0) + count - 1) % count;
  return /^[1-9]$/.test(key) && Number(key) <= count ? Number(key) - 1 : undefined;
}
