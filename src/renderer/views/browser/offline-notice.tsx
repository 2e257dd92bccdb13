import { useAction } from "../../lib/use-action";
import { Button } from "../../ui/button";
import { OnlineButton } from "../../ui/online-button";
import type { BrowserCommands } from "./browser-commands";

interface OfflineNoticeProps {
  lacks: "web" | "files";
  commands: BrowserCommands;
}

/** A local page reads the files beside it or reaches the web, and never both: it could send them away. */
export function OfflineNotice({ lacks, commands }: OfflineNoticeProps) {
  const openOnline = useAction("没能联网打开", commands.openOnline);
  return (
    <div
      role="status"
      className="flex shrink-0 flex-wrap items-center gap-2 border-b border-border px-4 py-1 text-caption text-muted-foreground"
    >
      <span className="min-w-0 flex-1">
        {lacks === "web"
          ? "本地网页不连接网络，页面里来自网上的内容没有显示。"
          : "联网打开的网页读不到旁边的脚本和数据，可能显示不全。"}
      </span>
      {lacks === "web" && <OnlineButton isBusy={openOnline.isBusy} onClick={() => openOnline.run()} />}
      <Button size="small" onClick={() => void commands.openInSystem()}>
        用默认应用打开
      </Button>
    </div>
  );
}
