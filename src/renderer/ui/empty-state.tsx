import type { ReactNode } from "react";

interface EmptyStateProps {
  icon?: ReactNode;
  title: ReactNode;
  description?: ReactNode;
  /** The button that ends the emptiness. */
  action?: ReactNode;
}

/** What a list shows while nothing is in it. */
export function EmptyState({ icon, title, description, action }: EmptyStateProps) {
  return (
    <div className="flex flex-col items-center px-6 py-10 text-center text-control">
      {icon && <span className="mb-3 flex text-muted-foreground *:size-6">{icon}</span>}
      <p className="font-medium text-balance">{title}</p>
      {description && <p className="mt-1 max-w-90 text-balance text-muted-foreground">{description}</p>}
      {action && <div className="mt-4 flex gap-2">{action}</div>}
    </div>
  );
}
