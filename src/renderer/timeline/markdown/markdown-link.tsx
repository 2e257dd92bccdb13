import { use, type ReactNode } from "react";
import { PictureSessionContext } from "../../attachments";
import { ExternalLink } from "../../ui/external-link";
import { FilePathChip } from "../files/file-path-chip";
import { fileNameOf } from "../tools/tool-call";
import { linkedFile } from "./linked-file";

/** A link leaves the application for web addresses only. An agent's may also name a file; any other goes nowhere. */
export function MarkdownLink({ href, children }: { href: string | undefined; children: ReactNode }) {
  const path = use(PictureSessionContext) && href && linkedFile(href);
  if (path) {
    // What is clicked always bears the file's true name, whatever the model has called it.
    const isNamed = children === path || children === fileNameOf(path);
    return (
      <>
        {!isNamed && <>{children} </>}
        <FilePathChip path={path} />
      </>
    );
  }
  if (!href || !/^https?:\/\//i.test(href)) return <span title={href || undefined}>{children}</span>;
  return <ExternalLink href={href}>{children}</ExternalLink>;
}
