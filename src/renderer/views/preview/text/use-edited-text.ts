import { hasCode } from "@riziro/shared/failures";
import type { TextFile } from "@riziro/shared/messages";
import { useEffect, useEffectEvent, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { withLineEndsOf } from "../../../lib/line-ends";
import { mergeTexts } from "../../../lib/merge-texts";
import { legibleName } from "../../../lib/paths";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import type { TextDraft } from "../../../state/previews/text-drafts";
import type { PreviewViewProps } from "../preview-view";
import { useDraft } from "./use-draft";

/** Long enough to see what is gone. */
const TAKEN_BACK_MS = 20_000;

export type EditedText = ReturnType<typeof useEditedText>;

/** A file's text with what the person has changed in it. `saved` gets the text that is the file's from now on. */
export function useEditedText(
  { filePath, access }: Pick<PreviewViewProps, "filePath" | "access">,
  { content }: TextFile,
  saved: (text: string) => void,
  isWritable = true,
) {
  const { draft: kept, newest, keep, dropHere } = useDraft({ filePath, sessionId: access.sessionId });
  // Where nothing can be saved, the file is shown as it is.
  const draft = isWritable ? kept : undefined;
  const [isInConflict, setIsInConflict] = useState(false);

  const dropIfSaved = useEffectEvent(() => {
    if (newest()?.text === content) dropHere();
  });
  useEffect(() => dropIfSaved(), [content, kept]);

  const readAnew = async () => (await desktopAPI.resolveAndReadFile(filePath, access))?.content ?? "";
  /** `text` is made of the draft `mine`. */
  async function write(text: string, mine: string, basedOn?: string): Promise<void> {
    if (!(await desktopAPI.writeTextFile(filePath, text, access, basedOn))) throw new Error("不允许写入这个文件");
    // Whoever went on writing meanwhile has changed the text that is saved now.
    const written = newest()?.text ?? mine;
    const next = mergeTexts(mine, written, text);
    saved(text);
    setIsInConflict(false);
    if (next === undefined) keep({ basedOn: mine, text: written });
    else keep(next === text ? undefined : { basedOn: text, text: next });
  }
  /** Others have written the file since the draft was begun. False where they have changed the same lines. */
  async function writeTogether({ basedOn, text }: TextDraft): Promise<boolean> {
    const theirs = await readAnew();
    const merged = mergeTexts(basedOn, text, theirs);
    if (merged === undefined) return false;
    await write(merged, text, theirs);
    toast.info("已保存，并保留了别处的改动", { description: `你编辑时，“${legibleName(filePath)}”也在别处改过。` });
    return true;
  }
  const saving = useAction("保存失败", async () => {
    if (!draft) return;
    try {
      await write(draft.text, draft.text, draft.basedOn);
    } catch (error) {
      if (!hasCode(error, "TEXT_CHANGED")) throw error;
      if (!(await writeTogether(draft))) setIsInConflict(true);
    }
  });
  const overwriting = useAction("保存失败", () => write(draft!.text, draft!.text));

  return {
    name: legibleName(filePath),
    text: draft?.text ?? content,
    basedOn: draft?.basedOn ?? content,
    /** What lies on disk now. */
    readAnew,
    isDirty: draft !== undefined,
    /** Somebody else has written the file since the person began to change it. */
    isOutdated: draft !== undefined && draft.basedOn !== content,
    isInConflict,
    isSaving: saving.isBusy || overwriting.isBusy,
    edit(text: string): void {
      const basedOn = newest()?.basedOn ?? content;
      const next = withLineEndsOf(basedOn, text);
      keep(next === basedOn ? undefined : { basedOn, text: next });
    },
    save: saving.run,
    overwrite: overwriting.run,
    revert(): void {
      setIsInConflict(false);
      const given = newest();
      keep(undefined);
      function takeBack(event: { preventDefault(): void }): void {
        if (!newest()) return keep(given);
        event.preventDefault();
        toast.warning("这个文件又有了新的修改", { description: "保存以后，就能找回放弃的那些。" });
      }
      toast.info(`已放弃对“${legibleName(filePath)}”的修改`, {
        duration: TAKEN_BACK_MS,
        action: { label: "找回", onClick: takeBack },
      });
    },
    keepEditing: () => setIsInConflict(false),
  };
}
