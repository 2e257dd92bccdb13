import type { MouseEvent, ReactNode } from "react";
import { Switch } from "../../ui/switch";

interface CapabilityCardProps {
  name: string;
  icon: ReactNode;
  isOn: boolean;
  /** Behind the name. */
  mark?: ReactNode;
  /** Below it: what stands for the thing in files. */
  detail: string;
  onOpen(): void;
  /** Without it the card has no switch. */
  onToggle?: ((isOn: boolean) => void) | undefined;
  isToggling?: boolean | undefined;
  children?: ReactNode;
  /** The last line. */
  footer: ReactNode;
  "data-skill-slug"?: string;
  "data-mcp-server"?: string;
}

const stay = (event: MouseEvent) => event.stopPropagation();

/** One thing that agents can be given. All of the card opens it, except for its switch and what is a `CardControl`. */
export function CapabilityCard({ name, icon, isOn, mark, detail, onOpen, onToggle, ...props }: CapabilityCardProps) {
  const { isToggling = false, children, footer, ...marks } = props;
  return (
    <article
      aria-label={name}
      {...marks}
      onClick={onOpen}
      className="group flex min-h-28 cursor-default flex-col rounded-lg border border-border p-3.5 text-left text-control transition-colors hover:border-outline/60 hover:bg-hover"
    >
      <div className="flex items-start gap-2.5">
        <span
          aria-hidden
          className={`flex size-8 shrink-0 items-center justify-center rounded-md bg-primary-soft text-primary *:size-4 ${isOn ? "" : "opacity-50"}`}
        >
          {icon}
        </span>
        <div className={`min-w-0 flex-1 ${isOn ? "" : "opacity-60"}`}>
          <div className="flex min-h-5 items-center gap-1.5">
            <button type="button" className="-my-1 min-w-0 rounded-xs py-1 text-left font-medium">
              <span className="one-line">{name}</span>
            </button>
            {mark}
          </div>
          <p className="truncate font-mono text-caption text-muted-foreground" title={detail}>
            {detail}
          </p>
        </div>
        {onToggle && (
          <CardControl>
            <Switch aria-label={`启用 ${name}`} checked={isOn} isBusy={isToggling} onChange={onToggle} />
          </CardControl>
        )}
      </div>
      {children}
      <div className="mt-auto flex min-h-7 flex-wrap items-center gap-1.5 pt-2.5">{footer}</div>
    </article>
  );
}

/** What is pressed here does not open the card. */
export function CardControl({ isLast = false, children }: { isLast?: boolean; children: ReactNode }) {
  return (
    <span onClick={stay} className={`flex gap-1 ${isLast ? "ml-auto" : ""}`}>
      {children}
    </span>
  );
}
