interface OptionCardProps {
  title: string;
  /** Something technical, such as the ending of a file. */
  subtitle: string;
  description: string;
  isSelected: boolean;
  onSelect(): void;
  disabled?: boolean;
}

/** One of a few ways that need more than a line of explanation, side by side with the others. */
export function OptionCard({ title, subtitle, description, isSelected, onSelect, disabled }: OptionCardProps) {
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      disabled={disabled}
      onClick={onSelect}
      className="relative flex min-w-0 flex-1 basis-56 flex-col items-start gap-1 rounded-md border border-border bg-field px-3 py-2.5 text-start transition-colors live:hover:bg-field-hover disabled:opacity-50 aria-pressed:border-primary aria-pressed:bg-primary-soft"
    >
      <span className="pr-5 text-control font-medium">{title}</span>
      <span className="font-mono text-caption text-muted-foreground">{subtitle}</span>
      <span className="text-caption wrap-anywhere text-muted-foreground">{description}</span>
      {isSelected && <span aria-hidden className="absolute top-3 right-3 size-2 rounded-full bg-primary" />}
    </button>
  );
}
