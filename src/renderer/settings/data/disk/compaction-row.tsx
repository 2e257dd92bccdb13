/*
 * Moves long content out of session files in two clicks, a check and then the rewrite. What the
 * check has found decides both the text and the button: with files to rewrite the button compacts,
 * otherwise it checks. Each click has its own action, and so its own busy state and failure text.
 */
import { sizeText } from "@riziro/shared";
import type { SessionCompactionStats } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { reloadHistories } from "../../../state/agents";
import { Button } from "../../../ui/button";
import { SettingRow } from "../../../ui/setting-row";

const ABOUT = "早期版本把很长的内容直接写在会话记录里，打开会话时会变慢。整理后对话内容不变。";

/** Looks first, and then does what it has found. */
export function CompactionRow({ onCompacted }: { onCompacted(): void }) {
  const store = useStore();
  const [found, setFound] = useState<SessionCompactionStats | null>(null);
  const look = useAction("检查失败", async () => setFound(await desktopAPI.previewSessionCompaction()));
  const compact = useAction("整理失败", async () => {
    const { rewrittenFiles, skippedFiles, errors = [] } = await desktopAPI.applySessionCompaction();
    // Back to the state before a check, as the counts no longer hold once files were rewritten.
    setFound(null);
    if (rewrittenFiles > 0) reloadHistories(store);
    // 2 skipped files and 1 error say that 3 sessions stay as they were. With 0 the toast has no
    // description.
    const left = skippedFiles + errors.length;
    const description = left > 0 ? `${left} 个会话正在使用或无法整理，保持原样。` : undefined;
    toast.success(rewrittenFiles > 0 ? `已整理 ${rewrittenFiles} 个会话文件` : "没有需要整理的数据", { description });
    onCompacted();
  });
  // No check yet and a check that found nothing both give false, so the person can check again.
  const canCompact = found !== null && found.rewrittenFiles > 0;
  return (
    <SettingRow label="整理会话记录" description={found ? <Found {...found} /> : ABOUT}>
      {canCompact ? (
        <Button isBusy={compact.isBusy} onClick={compact.run}>
          整理 {found.rewrittenFiles} 个文件
        </Button>
      ) : (
        <Button isBusy={look.isBusy} onClick={look.run}>
          检查
        </Button>
      )}
    </SettingRow>
  );
}

function Found({ scannedFiles, rewrittenFiles, rewrittenLines, blobBytes = 0 }: SessionCompactionStats) {
  return (
    <span role="status">
      {rewrittenFiles > 0
        ? `${rewrittenFiles} 个会话文件里有 ${rewrittenLines} 条过长的消息，其中 ${sizeText(blobBytes)} 可以移出。`
        : `检查了 ${scannedFiles} 个会话文件，没有需要整理的数据。`}
    </span>
  );
}
