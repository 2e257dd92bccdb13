import { isValidElement, use, type ReactNode } from "react";
import { PictureSessionContext } from "../../attachments";
import { nameOf } from "../../lib/paths";
import { ExternalLink } from "../../ui/external-link";
import { fileAtAddress, fileInCode } from "../files/file-names";
import { FilePathChip, FileWords } from "../files/file-path-chip";

/** A link leaves the application for web addresses only. An agent's may also name a file; any other goes nowhere. */
export function MarkdownLink({ href, children }: { href: string | undefined; children: ReactNode }) {
  const file = use(PictureSessionContext) && href ? fileAtAddress(href) : undefined;
  if (file) {
    // What is clicked always bears the file's true name, whatever the model has called it.
    if (isNameOf(file.path, textOf(children))) {
      return (
        <FileWords {...file} isReadOnly>
          {children}
        </FileWords>
      );
    }
    return (
      <>
        {children} <FilePathChip {...file} isReadOnly />
      </>
    );
  }
  if (!href || !/^https?:\/\//i.test(href)) return <span title={href || undefined}>{children}</span>;
  return <ExternalLink href={href}>{children}</ExternalLink>;
}

function textOf(children: ReactNode): string {
  if (isValidElement<{ children?: ReactNode }>(children)) return textOf(children.props.children);
  return typeof children === "string" ? children : "";
}

function isNameOf(path: string, text: string): boolean {
  const named = fileInCode(text)?.path ?? text;
  return named === path || named === nameOf(path) || (named !== "" && path.endsWith(`/${named}`));
}
