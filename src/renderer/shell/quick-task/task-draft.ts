/*
 * Holds the text and attachments of a task being written and mirrors every change into a kept
 * store. All updates go through `change`, which sets the ref first, then the state, then the
 * store. What `restore` finds at mount takes the same path, so the merged draft is written back
 * too.
 */
import type { QuickTaskFile } from "@riziro/shared/messages";
import { useCallback, useEffect, useRef, useState } from "react";
import { base64Of } from "../../lib/base64";
import { openKeptDrafts } from "../../state/drafts/kept-drafts";

interface AttachedFile {
  readonly filename: string;
  readonly packed: Promise<QuickTaskFile>;
}

interface TaskDraft {
  readonly text: string;
  readonly files: readonly AttachedFile[];
}

const EMPTY: TaskDraft = { text: "", files: [] };
const kept = openKeptDrafts<string | readonly QuickTaskFile[]>("quick-task", "快速任务");

export const attached = (file: File): AttachedFile => ({
  filename: file.name,
  packed: base64Of(file).then((data) => ({ filename: file.name, mediaType: file.type, data })),
});

/** The host keeps it until it is handed over: some systems can only close the window when somebody clicks elsewhere. */
export function useTaskDraft() {
  const [draft, setDraft] = useState(EMPTY);
  // Callbacks and promises read the newest draft here, since the state they closed over may belong
  // to an older render.
  const newest = useRef(EMPTY);

  const change = useCallback((changes: Partial<TaskDraft>) => {
    newest.current = { ...newest.current, ...changes };
    setDraft(newest.current);
    const { text, files } = changes;
    if (text !== undefined) kept.write([["text", text || null]]);
    if (!files) return;
    // Files are written only once all are packed, and only if this very array is still the current
    // one. A slow earlier list therefore can't overwrite a later one, and a single failed packing
    // writes nothing.
    Promise.all(files.map(({ packed }) => packed)).then(
      (all) => newest.current.files === files && kept.write([["files", all.length > 0 ? all : null]]),
      // Whoever hands the task over is told.
      () => {},
    );
  }, []);

  useEffect(() => {
    async function restore(): Promise<void> {
      const found = await kept.readAll();
      const [text, files] = [found.get("text"), found.get("files")];
      // Somebody may be typing already.
      if (typeof text === "string") change({ text: text + newest.current.text });
      if (!Array.isArray(files)) return;
      const earlier = (files as readonly QuickTaskFile[]).map((file) => ({
        filename: file.filename,
        packed: Promise.resolve(file),
      }));
      change({ files: [...earlier, ...newest.current.files] });
    }
    restore().catch((error: unknown) => console.error("[草稿] 没能读取快速任务:", error));
  }, [change]);

  return { ...draft, change };
}
