import { FileText } from "lucide-react";
import { use } from "react";
import { FileOpener, PictureSessionContext } from "../../attachments";
import { fileNameOf } from "../tools/tool-call";

/** The shape of what stands for a thing in a line of text. */
export const inlineChip =
  "inline-flex max-w-full items-baseline gap-1 rounded-sm px-1.5 text-control leading-5.5 [&>:first-child]:size-3.5 [&>:first-child]:shrink-0 [&>:first-child]:self-center";

/** A file that a message names. In an agent's session it opens. */
export function FilePathChip({ path, isGone }: { path: string; isGone?: boolean }) {
  const sessionId = use(PictureSessionContext);
  const name = fileNameOf(path);
  if (sessionId) {
    const colours = "bg-primary-soft text-primary hover:bg-primary/20";
    return <FileOpener key={path} {...{ sessionId, path, name, isGone, colours }} className={inlineChip} />;
  }
  return (
    <span title={path} className={`${inlineChip} bg-primary-soft text-primary`}>
      <FileText aria-hidden />
      <span className="truncate">{name}</span>
    </span>
  );
}
