import type { ComponentProps, ReactNode } from "react";
import { Tooltip } from "../../../ui/tooltip";

interface ToolChipProps extends Omit<ComponentProps<"button">, "className"> {
  icon: ReactNode;
  /** Says what the button is for; what it shows is only what is chosen. */
  label: string;
  tooltip?: string;
}

/**
 * A button in the row of tools that shows what is chosen and opens the choice. In a narrow row it is no wider than leaves
 * room for the others that stay there.
 */
export function ToolChip({ icon, label, tooltip, children, ...button }: ToolChipProps) {
  return (
    <Tooltip text={tooltip}>
      <button
        type="button"
        {...button}
        aria-label={label}
        className="flex h-8 max-w-56 min-w-0 @max-[450px]:max-w-44 @max-[340px]:max-w-36 items-center gap-1.5 rounded-md px-2 text-control transition-colors aria-disabled:text-muted-foreground aria-expanded:bg-hover live:hover:bg-hover live:active:bg-pressed"
      >
        <span className="flex shrink-0 text-muted-foreground *:size-4 empty:hidden">{icon}</span>
        {children}
      </button>
    </Tooltip>
  );
}
