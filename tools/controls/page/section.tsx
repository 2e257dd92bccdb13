/*
 * Gives the sample pages a common frame: a titled section, and inside it wrapping rows of samples
 * with an optional caption.
 */
import type { ReactNode } from "react";

export function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-4">
      <h2 className="text-body font-semibold">{title}</h2>
      {children}
    </section>
  );
}

/**
 * Without a name the heading is left out altogether, so no gap remains above the row.
 */
export function Specimens({ name, children }: { name?: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-2">
      {name && <h3 className="text-caption text-muted-foreground">{name}</h3>}
      <div className="flex flex-wrap items-center gap-3">{children}</div>
    </div>
  );
}
