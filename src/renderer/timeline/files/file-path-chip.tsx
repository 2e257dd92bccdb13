import { Copy, ExternalLink, FileText, FolderOpen } from "lucide-react";
import { use, useState } from "react";
import { toast } from "sonner";
import { PictureSessionContext } from "../../attachments";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { ContextMenu, MenuItem } from "../../ui/menu";
import { Spinner } from "../../ui/spinner";
import { Tooltip } from "../../ui/tooltip";
import { fileNameOf } from "../tools/tool-call";
import { useFileLocator } from "./locate-file";

/** The shape of what stands for a thing in a line of text. */
export const inlineChip =
  "inline-flex max-w-full items-baseline gap-1 rounded-sm px-1.5 text-control leading-5.5 [&>:first-child]:size-3.5 [&>:first-child]:shrink-0 [&>:first-child]:self-center";

/** A file that a message names. In an agent's session it opens, and its menu shows where it lies. */
export function FilePathChip({ path }: { path: string }) {
  const sessionId = use(PictureSessionContext);
  if (sessionId) return <OpeningChip key={path} sessionId={sessionId} path={path} />;
  return (
    <span title={path} className={`${inlineChip} bg-primary-soft text-primary`}>
      <FileText aria-hidden />
      <span className="truncate">{fileNameOf(path)}</span>
    </span>
  );
}

function OpeningChip({ sessionId, path }: { sessionId: string; path: string }) {
  const name = fileNameOf(path);
  const locate = useFileLocator(sessionId);
  /** Null when it was looked for in vain. */
  const [fullPath, setFullPath] = useState<string | null>();
  const withFile = useAction(`没能打开 ${name}`, async (deed: (found: string) => Promise<unknown>) => {
    const found = await locate(path);
    setFullPath(found ?? null);
    if (found) await deed(found);
    else toast.error(`未找到文件：${name}`);
  });
  const open = () => withFile.run((found) => desktopAPI.systemOpenFile(found, undefined, { sessionId }));
  const reveal = () => withFile.run((found) => desktopAPI.showAttachedInFolder(found, { sessionId }));
  async function copyPath(): Promise<void> {
    try {
      await navigator.clipboard.writeText(fullPath ?? (await locate(path)) ?? path);
      toast.success("完整路径已复制");
    } catch {
      toast.error("复制路径失败");
    }
  }

  const look =
    fullPath === null
      ? "text-muted-foreground outline-1 -outline-offset-1 outline-border outline-dashed"
      : "bg-primary-soft text-primary hover:bg-primary/20";
  return (
    <ContextMenu
      trigger={
        <span>
          <Tooltip text={`${fullPath ?? path}\n单击打开，右键查看更多`}>
            <button
              type="button"
              data-file-chip={path}
              onClick={open}
              className={`${inlineChip} transition-colors ${look}`}
            >
              {withFile.isBusy ? <Spinner /> : <FileText aria-hidden />}
              <span className="truncate">{name}</span>
            </button>
          </Tooltip>
        </span>
      }
    >
      <MenuItem icon={<ExternalLink />} onSelect={open}>
        用默认应用打开
      </MenuItem>
      <MenuItem icon={<FolderOpen />} onSelect={reveal}>
        在文件夹中显示
      </MenuItem>
      <MenuItem icon={<Copy />} onSelect={() => void copyPath()}>
        复制完整路径
      </MenuItem>
    </ContextMenu>
  );
}
