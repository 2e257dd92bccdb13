import type { ReactNode } from "react";

/** A path on one line. Of a long one the end stays, because it is the end that tells. */
export function PathText({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <span dir="rtl" title={title} className="block min-w-0 truncate">
      <bdi>{children}</bdi>
    </span>
  );
}
