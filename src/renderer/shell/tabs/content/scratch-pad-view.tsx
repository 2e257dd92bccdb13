/*
 * Shows a notice until the notes are loaded, then a field bound directly to the atom with their
 * text. Loading, saving and trying again happen behind the atoms; this view only reads their state
 * and asks for another load.
 */
import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { StatusNotice } from "../../../ui/status-notice";
import { WritingArea } from "../../../ui/writing-area";
import {
  scratchPadContentAtom,
  scratchPadFailureAtom,
  scratchPadLoadedAtom,
  scratchPadRefreshTriggerAtom,
  scratchPadSaveFailedAtom,
} from "../../../state";

/** The user's notes, as Markdown. They save themselves. */
export function ScratchPadView() {
  const [text, setText] = useAtom(scratchPadContentAtom);
  const isLoaded = useAtomValue(scratchPadLoadedAtom);
  const failure = useAtomValue(scratchPadFailureAtom);
  const hasSaveFailed = useAtomValue(scratchPadSaveFailedAtom);
  const refresh = useSetAtom(scratchPadRefreshTriggerAtom);

  // No field before the text is there: what somebody typed into it would meet the text still to
  // come.
  if (!isLoaded) {
    if (failure === null) return <StatusNotice isLoading message="正在加载草稿…" />;
    return <StatusNotice message={`草稿加载失败：${failure}`} onRetry={() => refresh((count) => count + 1)} />;
  }
  return (
    <div className="flex h-full flex-col">
      {hasSaveFailed && <StatusNotice message="草稿还没有保存，正在重试。请先不要关闭窗口。" />}
      <WritingArea label="草稿" placeholder="随手记下想法，支持 Markdown" value={text} onChange={setText} />
    </div>
  );
}
