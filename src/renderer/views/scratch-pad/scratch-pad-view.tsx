/*
 * Shows the scratch pad in a Markdown editor, with reading mode, voice input and export. Text,
 * loading and saving live in atoms: the view sets the text on each change and merely reports what
 * the atoms say about failures. The editor appears once the notes are loaded; before that there is
 * a notice, with a retry if loading failed.
 */
import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { Eye, FileDown, Pencil } from "lucide-react";
import { useState } from "react";
import { useVoiceInputEnabled, VoiceInputButton } from "../../controls/voice-input-button";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { MarkdownRichEditor } from "../../markdown-editor";
import {
  scratchPadContentAtom,
  scratchPadFailureAtom,
  scratchPadLoadedAtom,
  scratchPadRefreshTriggerAtom,
  scratchPadSaveFailedAtom,
} from "../../state";
import { IconButton } from "../../ui/icon-button";
import { StatusNotice } from "../../ui/status-notice";

/** The user's notes, as Markdown. They save themselves. */
export function ScratchPadView() {
  const [text, setText] = useAtom(scratchPadContentAtom);
  const isLoaded = useAtomValue(scratchPadLoadedAtom);
  const failure = useAtomValue(scratchPadFailureAtom);
  const hasSaveFailed = useAtomValue(scratchPadSaveFailedAtom);
  const refresh = useSetAtom(scratchPadRefreshTriggerAtom);
  const isVoiceEnabled = useVoiceInputEnabled();
  const [isReading, setIsReading] = useState(false);
  // Exports the text as it stands in the editor, so changes that haven't been saved yet are in the
  // file too.
  const exportNotes = useAction("草稿纸没能导出", async () => {
    const path = await desktopAPI.chooseExportPath("草稿纸.md");
    // No path was chosen, so it ends without any message.
    if (path === null) return;
    // The export is awaited as part of the toast's arguments, so the success message can't appear
    // before the export is done, nor when it fails.
    toast.success("草稿纸已导出", { description: await desktopAPI.exportScratchPad(text, path) });
  });

  // Without this the editor would open on text that isn't loaded yet, and typing there would set
  // the content before the notes have arrived.
  if (!isLoaded) {
    if (failure === null) return <StatusNotice isLoading message="正在加载草稿纸…" />;
    // Counting up gives the trigger a new value with every retry, 0, 1, 2, where setting a
    // constant would change nothing the second time.
    return <StatusNotice message={`草稿纸加载失败：${failure}`} onRetry={() => refresh((count) => count + 1)} />;
  }
  // A failed save puts a notice above the editor but doesn't replace it, so the unsaved text stays
  // visible and can be edited.
  return (
    <div className="flex h-full flex-col">
      {hasSaveFailed && <StatusNotice message="草稿纸还没有保存，正在重试。请先不要关闭窗口。" />}
      <div className="min-h-0 flex-1">
        <MarkdownRichEditor
          label="草稿纸"
          placeholder="随手记下想法，支持 Markdown"
          value={text}
          editing={!isReading}
          takesFocus
          onChange={setText}
          onRequestEdit={() => setIsReading(false)}
          actions={
            <>
              {isVoiceEnabled && !isReading && <VoiceInputButton tooltipSide="bottom" />}
              <IconButton
                label={isReading ? "编辑" : "阅读"}
                tooltipSide="bottom"
                icon={isReading ? <Pencil /> : <Eye />}
                onClick={() => setIsReading(!isReading)}
              />
              <IconButton
                label="导出为 Markdown"
                tooltipSide="bottom"
                icon={<FileDown />}
                isBusy={exportNotes.isBusy}
                onClick={() => exportNotes.run()}
              />
            </>
          }
        />
      </div>
    </div>
  );
}
