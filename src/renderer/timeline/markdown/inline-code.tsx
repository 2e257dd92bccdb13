import type { ReactNode } from "react";

/** Three digits alone are the number of an issue. */
const COLOUR =
  /^(#(?!\d{3,4}$)([\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})|(rgb|hsl|oklch|oklab|lab|lch)a?\([\d\s.,%/+-]+(deg)?[\d\s.,%/]*\))$/i;

/** Of a colour that is named by its numbers a sample stands beside them. */
export function InlineCode({ children }: { children?: ReactNode }) {
  const colour = typeof children === "string" && COLOUR.test(children) ? children : undefined;
  return (
    <code>
      {colour && (
        <span
          aria-hidden
          style={{ backgroundColor: colour }}
          className="mr-1 inline-block size-2.5 rounded-xs border border-foreground/20"
        />
      )}
      {children}
    </code>
  );
}
