import { use, type MouseEvent, type ReactNode } from "react";
import { toast } from "sonner";
import { PictureSessionContext } from "../../attachments";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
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
  const open = (event: MouseEvent) => {
    // The right button is for the menu.
    if (event.button > 1) return;
    event.preventDefault();
    // A picture may stand in a link, and one click opens one address.
    event.stopPropagation();
    desktopAPI.openExternal(href).catch((error: unknown) => {
      toast.error("没能打开链接", { description: failureText(error) });
    });
  };
  return (
    <a href={href} title={href} draggable={false} onClick={open} onAuxClick={open}>
      {children}
    </a>
  );
}
