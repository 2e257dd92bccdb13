import { useEffect, useRef } from "react";

interface WritingAreaProps {
  /** For screen readers. */
  label: string;
  placeholder: string;
  value: string;
  onChange(value: string): void;
}

/** A whole page to write on: it fills its place, has no box, and begins with the focus. */
export function WritingArea({ label, placeholder, value, onChange }: WritingAreaProps) {
  const area = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    // Whoever moves about with the keyboard keeps the focus where it is.
    if (!document.querySelector(":focus-visible")) area.current?.focus();
  }, []);
  return (
    <textarea
      ref={area}
      data-riziro-navigation-home
      aria-label={label}
      placeholder={placeholder}
      spellCheck={false}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      className="min-h-0 w-full flex-1 resize-none bg-transparent px-[max(24px,calc(50%-360px))] py-6 text-reading outline-none select-text placeholder:text-muted-foreground"
    />
  );
}
