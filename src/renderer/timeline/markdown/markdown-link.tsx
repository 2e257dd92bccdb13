import { use, type ReactNode } from "react";
import { PictureSessionContext } from "../../attachments";
import { goToHeading } from "../../lib/heading-links";
import { ExternalLink } from "../../ui/external-link";
import { fileAtAddress } from "../files/file-names";
import { FileWords } from "../files/file-path-chip";

/**
 * A link leaves the application for web addresses only. It may lead to a heading of the same text, and an agent's to a
 * file; any other goes nowhere.
 */
export function MarkdownLink({ href, children }: { href: string | undefined; children: ReactNode }) {
  if (href?.startsWith("#")) return <HeadingLink address={href}>{children}</HeadingLink>;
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

/** Without an address for the browser, which would take the page there. */
const HeadingLink = ({ address, children }: { address: string; children: ReactNode }) => (
  <a
    role="link"
    tabIndex={0}
    onClick={({ currentTarget }) => goToHeading(address, currentTarget)}
    onKeyDown={({ key, currentTarget }) => key === "Enter" && goToHeading(address, currentTarget)}
  >
    {children}
  </a>
);
