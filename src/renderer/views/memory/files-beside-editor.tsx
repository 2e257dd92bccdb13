import type { ReactNode } from "react";
import { ScrollRegion } from "../../ui/scroll-region";

interface FilesBesideEditorProps {
  files: ReactNode;
  /** Stays below the files. */
  footer?: ReactNode;
  children: ReactNode;
}

/** In a narrow window the files stand above the editor, and where that is low too, both scroll. */
export function FilesBesideEditor({ files, footer, children }: FilesBesideEditorProps) {
  return (
    <div className="mb-6 flex min-h-0 flex-1 flex-col overflow-x-hidden overflow-y-auto rounded-lg border border-border bg-card @2xl:flex-row">
      <div className="flex max-h-2/5 shrink-0 flex-col border-border @max-2xl:min-h-44 @max-2xl:border-b @2xl:max-h-none @2xl:w-72 @2xl:border-r">
        <ScrollRegion className="min-h-0 flex-1 p-2">{files}</ScrollRegion>
        {footer && <div className="shrink-0 border-t border-border p-2">{footer}</div>}
      </div>
      <div className="flex min-h-0 min-w-0 flex-1 flex-col @max-2xl:min-h-72">{children}</div>
    </div>
  );
}
