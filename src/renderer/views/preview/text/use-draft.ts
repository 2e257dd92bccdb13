import { useEffect, useMemo, useSyncExternalStore } from "react";
import {
  draftOf,
  dropDraftHere,
  findDraft,
  followDraftsHere,
  keepDraft,
  type DraftedFile,
  type TextDraft,
} from "../../../state/previews/text-drafts";

/** What the person has changed in a file and not saved, in whichever view of it, or in an earlier window. */
export function useDraft({ filePath, sessionId }: DraftedFile) {
  const file = useMemo(() => ({ filePath, sessionId }), [filePath, sessionId]);
  const draft = useSyncExternalStore(followDraftsHere, () => draftOf(file));
  useEffect(() => {
    findDraft(file).catch((error: unknown) => console.error("[文件预览] 读取草稿失败:", error));
  }, [file]);
  return {
    draft,
    /** Also what was written since this was drawn. */
    newest: () => draftOf(file),
    dropHere: () => dropDraftHere(file),
    keep: (next: TextDraft | undefined): void => keepDraft(file, next),
  };
}
