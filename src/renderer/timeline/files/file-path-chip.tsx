import { use, type ReactNode } from "react";
import { legiblePath } from "../../lib/display-path";
import { FileLink, FileOpener, PictureSessionContext, type FileNaming } from "../../attachments";
import { legibleName } from "../../lib/paths";
import { FileTypeIcon } from "../../ui/file-type-icon";

/** The shape of what stands for a thing in a line of text. */
export const inlineChip =
  "inline-flex max-w-full items-baseline gap-1 rounded-sm px-1.5 text-control leading-5.5 [&>:first-child]:size-3.5 [&>:first-child]:shrink-0 [&>:first-child]:self-center";

type Naming = Omit<FileNaming, "sessionId">;

/** A file that a message names. In an agent's session it opens. */
export function FilePathChip({ name, ...file }: Naming & { name?: string | undefined }) {
  const sessionId = use(PictureSessionContext);
  const { path, line } = file;
  const label = (name ?? legibleName(path)) + (line ? `:${line}` : "");
  if (sessionId) {
    const colours = "bg-primary-soft text-primary hover:bg-primary/20";
    return (
      <FileOpener key={path} {...file} sessionId={sessionId} label={label} colours={colours} className={inlineChip} />
    );
  }
  return (
    <span title={legiblePath(path)} className={`${inlineChip} bg-primary-soft text-primary`}>
      <FileTypeIcon name={path} colour="" />
      <span className="truncate">{label}</span>
    </span>
  );
}

/** Words that name a file, as they were written. In an agent's session they open it. */
export function FileWords({ children, className, ...file }: Naming & { children: ReactNode; className?: string }) {
  const sessionId = use(PictureSessionContext);
  if (sessionId && file.path)
    return <FileLink key={file.path} {...file} sessionId={sessionId} className={className} children={children} />;
  return (
    <span title={legiblePath(file.path)} className={className}>
      {children}
    </span>
  );
}
