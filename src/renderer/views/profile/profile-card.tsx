/*
 * Frames a part of the profile as a titled section, with an optional line above the title, a
 * description, an action beside them and the content below.
 */
import { useId, type ReactNode } from "react";

interface ProfileCardProps {
  id?: string;
  eyebrow?: string;
  title: string;
  description?: string;
  action?: ReactNode;
  children: ReactNode;
}

/** One subject of the profile. */
export function ProfileCard({ id, eyebrow, title, description, action, children }: ProfileCardProps) {
  // Names the section by its own heading for assistive technology; a generated id keeps several
  // cards on one page apart.
  const titleId = useId();
  return (
    <section id={id} aria-labelledby={titleId} className="rounded-lg border border-border bg-card">
      <header className="flex flex-wrap items-start gap-x-4 gap-y-2 px-5 pt-4 pb-3">
        <div className="min-w-0 flex-1 basis-60">
          {eyebrow && <p className="text-caption text-muted-foreground">{eyebrow}</p>}
          <h2 id={titleId} className="text-body font-semibold">
            {title}
          </h2>
          {description && <p className="mt-0.5 text-caption text-muted-foreground">{description}</p>}
        </div>
        {action}
      </header>
      {children}
    </section>
  );
}
