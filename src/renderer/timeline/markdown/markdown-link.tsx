import { use, type ReactNode } from "react";
import { PictureSessionContext } from "../../attachments";
import { ExternalLink } from "../../ui/external-link";
import { fileAtAddress } from "../files/file-names";
import { FileWords } from "../files/file-path-chip";

/** A link leaves the application for web addresses only. An agent's may also name a file; any other goes nowhere. */
export function MarkdownLink({ href, children }: { href: string | undefined; children: ReactNode }) {
  const file = use(PictureSessionContext) && href ? fileAtAddress(href) : undefined;
  if (file) {
    return (
      <FileWords {...file} isReadOnly>
        {children}
      </FileWords>
    );
  }
  if (!href || !/^https?:\/\//i.test(href)) return <span title={href || undefined}>{children}</span>;
  return <ExternalLink href={href}>{children}</ExternalLink>;
}
