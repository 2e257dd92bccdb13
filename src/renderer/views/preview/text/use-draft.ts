import { useEffect, useMemo, useState } from "react";
import { draftOf, findDraft, keepDraft, type DraftedFile, type TextDraft } from "../../../state/previews/text-drafts";

/** What the person has changed in a file and not saved, here or in an earlier window. */
export function useDraft({ filePath, sessionId }: DraftedFile) {
  const file = useMemo(() => ({ filePath, sessionId }), [filePath, sessionId]);
  const [draft, setDraft] = useState(draftOf(file));
  useEffect(() => {
    let isCurrent = true;
    findDraft(file).then(
      (found) => isCurrent && found && setDraft(found),
      (error: unknown) => console.error("[文件预览] 读取草稿失败:", error),
    );
    return () => void (isCurrent = false);
  }, [file]);
  return {
    draft,
    /** Also what was written since this was drawn. */
    newest: () => draftOf(file),
    keep(next: TextDraft | undefined): void {
      keepDraft(file, next);
      setDraft(next);
    },
  };
}
