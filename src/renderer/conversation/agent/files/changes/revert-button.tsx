/*
 * Offers to revert one file and asks first, with a text that tells who has worked on it and what
 * will be lost or kept. A click fetches the writers and only then opens the question; confirming
 * it reverts the file, closes the question and tells the parent.
 */
import { nameSome } from "@riziro/shared";
import type { FileWriter, GitChangedFile } from "@riziro/shared/messages";
import { Undo2 } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { useAction } from "../../../../lib/use-action";
import { Confirmation } from "../../../../ui/confirmation";
import { IconButton } from "../../../../ui/icon-button";
import { rowButton } from "../../../../ui/tree/row-look";
import { joinPath, legibleName } from "../../../../lib/paths";
import { usePlaces } from "../session-places";

/**
 * The order of the cases matters. A change of case alone also carries the former name, so it must
 * be told before the general rename, and a conflict is reached only by files that are neither
 * renamed nor new.
 */
function consequenceOf({ status, isNew, renamedFrom, hasOnlyNewCase, isConflicted }: GitChangedFile): string {
  if (hasOnlyNewCase) return `它会改回原来的名字“${renamedFrom}”，内容保持现在的样子。`;
  if (renamedFrom)
    return `原来的“${renamedFrom}”会按最近一次提交恢复。现在的这个文件不会被删除，它会留下，成为未跟踪的新文件。`;
  if (isNew) return "最近一次提交里还没有这个文件。它只会被移出暂存区，文件和内容都会保留。";
  if (isConflicted)
    return "它会回到最近一次提交的样子，冲突随之算作已解决。合并进来的修改和解决到一半的内容都会丢失，且无法撤销。";
  if (status === "deleted") return "这个文件会按最近一次提交恢复。如果它还在磁盘上，现在的内容会保留。";
  return "它会回到最近一次提交的样子。所有未提交的修改都会丢失，包括已暂存的和你自己写的，且无法撤销。";
}

/** Without an answer nothing is claimed. */
function whoseWork(writers: readonly FileWriter[] | undefined, sessionId: string): string {
  if (!writers) return "";
  const others = writers.filter((writer) => writer.sessionId !== sessionId);
  // With writers from this session and one other, others has 1 of 2, so the session took part.
  // With an empty list 0 < 0 is false, and the text says that the session's agent has not changed
  // the file.
  const isOwn = others.length < writers.length;
  if (others.length === 0) return `本会话的 Agent ${isOwn ? "" : "没有"}改过它。`;
  const titles = others.map(({ title }) => (title === undefined ? "已删除的会话" : `「${title}」`));
  return `${isOwn ? "本会话和" : ""}别的会话的 Agent 改过它：${nameSome(titles, "个会话")}。`;
}

export function RevertButton({
  file,
  dirPath,
  onReverted,
}: {
  file: GitChangedFile;
  dirPath: string;
  onReverted(): void;
}) {
  const { sessionId } = usePlaces();
  const { filePath, gitRoot } = file;
  const [isAsking, setIsAsking] = useState(false);
  const [writers, setWriters] = useState<FileWriter[]>();
  const ask = useAction("无法还原", async () => {
    // A failed lookup must not block the revert: the writers become undefined, and the question
    // opens without a word on whose work it is.
    setWriters(await desktopAPI.getFileWriters(sessionId, joinPath(gitRoot, filePath)).catch(() => undefined));
    setIsAsking(true);
  });
  const revert = useAction(`“${legibleName(filePath)}”没有还原`, async () => {
    // The question closes on success and on failure alike, but a failure skips onReverted, so the
    // list is not told of a revert that did not happen.
    await desktopAPI.revertFile({ dirPath, filePath, gitRoot, sessionId }).finally(() => setIsAsking(false));
    onReverted();
  });
  return (
    <>
      <span className={rowButton}>
        <IconButton size="small" label="还原文件变更" icon={<Undo2 />} isBusy={ask.isBusy} onClick={() => ask.run()} />
      </span>
      <Confirmation
        isOpen={isAsking}
        title={`还原“${legibleName(filePath)}”？`}
        description={whoseWork(writers, sessionId) + consequenceOf(file)}
        confirmLabel="还原"
        tone={file.status === "modified" && !file.isNew && !file.renamedFrom ? "danger" : "neutral"}
        startsAtCancel={writers?.some((writer) => writer.sessionId !== sessionId) ?? false}
        isBusy={revert.isBusy}
        onConfirm={revert.run}
        onCancel={() => setIsAsking(false)}
      />
    </>
  );
}
