/*
 * Shows a named file either as a button of its own or as a link within running text, both with the
 * same context menu. Each calls `useNamedFile` once and shares the result between its own click
 * and the menu, so a lookup started from either one updates the look, the busy state and the path
 * shown. Until a lookup has run, the path as named stands in for the full one.
 */
import type { ReactElement, ReactNode } from "react";
import { legiblePath } from "../../lib/display-path";
import { FileTypeIcon } from "../../ui/file-type-icon";
import { ContextMenu } from "../../ui/menu";
import { Spinner } from "../../ui/spinner";
import { Tooltip } from "../../ui/tooltip";
import { EarlierVersionItems } from "./earlier-version-items";
import { FileMenuItems } from "./file-menu-items";
import { useNamedFile, type FileNaming, type NamedFile } from "./use-named-file";

interface FileOpenerProps extends FileNaming {
  label: string;
  /** Its shape, and its colours unless the file is lost. */
  className: string;
  /**
   * Dropped entirely for a lost file, so anything that must stay belongs in `className`.
   */
  colours: string;
}

/** A file as a thing of its own: a click shows it, and its menu offers the rest. */
export function FileOpener({ label, className, colours, ...naming }: FileOpenerProps) {
  const file = useNamedFile(naming);
  // An undefined `fullPath` means nobody has looked yet and does not count as lost. With `isGone`
  // the file keeps its lost look even after a namesake is found, since the hook then leaves
  // `fullPath` alone.
  const isLost = naming.isGone || file.fullPath === null;
  const look = isLost ? "text-muted-foreground outline-1 -outline-offset-1 outline-border outline-dashed" : colours;
  return (
    <WithFileMenu naming={naming} file={file}>
      <span className="max-w-full">
        <Tooltip
          text={`${legiblePath(file.fullPath ?? naming.path)}\n${isLost ? "这个文件已不在这里" : "单击预览，右键查看更多"}`}
        >
          <button
            type="button"
            data-file-chip={naming.path}
            onClick={file.open}
            className={`${className} transition-colors ${look}`}
          >
            {file.isBusy ? <Spinner /> : <FileTypeIcon name={naming.path} colour="" />}
            <span className="truncate">{label}</span>
          </button>
        </Tooltip>
      </span>
    </WithFileMenu>
  );
}

/** A file in the middle of words, which break with the line as words do. */
export function FileLink({
  children,
  className = "",
  ...naming
}: FileNaming & { children: ReactNode; className?: string }) {
  const file = useNamedFile(naming);
  // Only a lookup that found nothing strikes the link through; before the first one it looks like
  // any other link.
  const isLost = file.fullPath === null;
  return (
    <WithFileMenu naming={naming} file={file}>
      <span
        role="link"
        tabIndex={0}
        data-file-chip={naming.path}
        aria-busy={file.isBusy}
        title={(isLost ? "未找到：" : "") + legiblePath(file.fullPath ?? naming.path)}
        // What lies below it may open and close on a click.
        onClick={(event) => {
          event.stopPropagation();
          file.open();
        }}
        onKeyDown={(event) => {
          // A span has no keyboard behaviour of its own, so the two keys that work a button are
          // handled here. Others, such as Tab, pass through untouched.
          if (event.key !== "Enter" && event.key !== " ") return;
          // Space would otherwise scroll the page.
          event.preventDefault();
          event.stopPropagation();
          file.open();
        }}
        className={`cursor-pointer rounded-xs underline-offset-4 ${isLost ? "text-muted-foreground line-through" : "text-primary hover:underline"} ${className}`}
      >
        {children}
      </span>
    </WithFileMenu>
  );
}

function WithFileMenu({ naming, file, children }: { naming: FileNaming; file: NamedFile; children: ReactElement }) {
  // `changedAt` is compared with undefined, so a 0 would still offer the earlier version. That
  // request carries the path as named, without the search that `withFile` makes first.
  const { sessionId, path, changedAt } = naming;
  const { access, preview, withFile } = file;
  return (
    <ContextMenu trigger={children}>
      <FileMenuItems path={path} sessionId={sessionId} access={access} preview={preview} withFile={withFile} />
      {changedAt !== undefined && (
        <EarlierVersionItems sessionId={sessionId} path={path} before={{ at: changedAt }} label="改动前的版本" />
      )}
    </ContextMenu>
  );
}
