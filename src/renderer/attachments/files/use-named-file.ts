import type { FileAccess } from "@riziro/shared/messages";
import { useState } from "react";
import { legiblePath } from "../../lib/display-path";
import { notePlace } from "../../lib/hands";
import { legibleName } from "../../lib/paths";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { useOpenFilePreview, type FilePreviewRequest } from "../../state";
import { changesOf } from "./file-commands";
import { useFileAccess, useFindFile } from "./find-file";

export interface FileNaming {
  sessionId: string;
  /** As a text, a tool or a list names it. */
  path: string;
  /** The line that is meant, counted from 1. */
  line?: number | undefined;
  /** It is named because it was edited, so its changes are what the person wants to see. */
  isEdited?: boolean | undefined;
  /** Within the turn that has changed it: its menu offers how it was before. */
  changedAt?: number | undefined;
  isReadOnly?: boolean | undefined;
  /** It is known not to be there, before anybody has clicked. */
  isGone?: boolean | undefined;
}

export interface NamedFile {
  access: FileAccess;
  /** Undefined until it was looked for, null when that was in vain. */
  fullPath: string | null | undefined;
  isBusy: boolean;
  preview: Partial<FilePreviewRequest>;
  open(): void;
  withFile(deed: (found: string) => Promise<unknown>): void;
}

/** A file that is named somewhere. What it is and where it lies is looked up when the person wants it. */
export function useNamedFile({ sessionId, path, line, isEdited, isReadOnly, isGone }: FileNaming): NamedFile {
  const access = useFileAccess(sessionId);
  const find = useFindFile(access);
  const openPreview = useOpenFilePreview();
  const [fullPath, setFullPath] = useState<string | null>();
  const name = legibleName(path);
  const withFile = useAction(`不能打开“${name}”`, async (deed: (found: string) => Promise<unknown>) => {
    const found = await find(path);
    if (!found) toast.error(`未找到文件：${name}`);
    // A contract of the same name in last year's folder is another contract.
    else if (isGone)
      toast.warning(`原来的“${name}”已不在那里，这是另一处的同名文件`, { description: legiblePath(found) });
    if (!isGone) setFullPath(found ?? null);
    if (found) await deed(found);
  });
  const preview = { ...(line && { line }), ...(isReadOnly && { readOnly: true }) };
  return {
    access,
    fullPath,
    isBusy: withFile.isBusy,
    preview,
    withFile: withFile.run,
    open() {
      const place = notePlace();
      withFile.run(async (filePath) => {
        const shown = isEdited ? await changesOf(filePath, sessionId) : { filePath };
        openPreview(sessionId, { ...preview, ...shown }, place);
      });
    },
  };
}
