/*
 * Shows a file of a session as a chip that opens a preview on click and offers further actions in
 * a context menu. Opening and revealing go through one shared action, which locates the file anew
 * each time, remembers the outcome and then runs the deed with the path found. Copying has its own
 * way, since it has something to give even when the file is not found. The remembered outcome
 * decides whether the chip looks lost and which path its tooltip names.
 */
import { Copy, ExternalLink, FileText, FolderOpen } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { desktopAPI } from "../lib/desktop-api";
import { useAction } from "../lib/use-action";
import { useOpenFilePreview } from "../state";
import { ContextMenu, MenuItem } from "../ui/menu";
import { Spinner } from "../ui/spinner";
import { Tooltip } from "../ui/tooltip";
import { useFileLocator } from "./locate-file";

interface FileOpenerProps {
  sessionId: string;
  path: string;
  name: string;
  label?: string;
  /** It is known not to be there, before anybody has clicked. */
  isGone?: boolean;
  /** Its shape, and its colours unless the file is lost. */
  className: string;
  colours: string;
}

/** A file of an agent's session: a click opens it, and its menu shows where it lies. */
export function FileOpener({ sessionId, path, name, label = name, isGone, className, colours }: FileOpenerProps) {
  const locate = useFileLocator(sessionId);
  /** Null when it was looked for in vain. */
  const [fullPath, setFullPath] = useState<string | null>();
  const withFile = useAction(`没能打开 ${name}`, async (deed: (found: string) => Promise<unknown>) => {
    const found = await locate(path, name);
    // A miss is stored as null, because undefined stands for a file that nobody has looked for
    // yet. A later search that succeeds replaces the null, and the chip looks normal again.
    setFullPath(found ?? null);
    if (found) await deed(found);
    else toast.error(`未找到文件：${name}`);
  });
  const openPreview = useOpenFilePreview();
  const open = () => withFile.run(async (found) => openPreview(sessionId, { filePath: found }));
  const openOutside = () => withFile.run((found) => desktopAPI.systemOpenFile(found, undefined, { sessionId }));
  const reveal = () => withFile.run((found) => desktopAPI.showAttachedInFolder(found, { sessionId }));
  async function copyPath(): Promise<void> {
    try {
      // Prefers the path that was found before, then searches, and at last copies `path` as it was
      // given. A search from here is not remembered, so the look of the chip does not change.
      await navigator.clipboard.writeText(fullPath ?? (await locate(path, name)) ?? path);
      toast.success("完整路径已复制");
    } catch {
      toast.error("复制路径失败");
    }
  }

  // A search in vain outweighs everything. `isGone` counts only as long as no path has been found:
  // with `isGone` set and a `fullPath` known, the chip is not lost.
  const isLost = fullPath === null || (isGone && !fullPath);
  const look = isLost ? "text-muted-foreground outline-1 -outline-offset-1 outline-border outline-dashed" : colours;
  return (
    <ContextMenu
      trigger={
        <span className="max-w-full">
          <Tooltip text={`${fullPath ?? path}\n${isLost ? "这个文件已不在这里" : "单击打开，右键查看更多"}`}>
            <button
              type="button"
              data-file-chip={path}
              onClick={open}
              className={`${className} transition-colors ${look}`}
            >
              {withFile.isBusy ? <Spinner /> : <FileText aria-hidden />}
              <span className="truncate">{label}</span>
            </button>
          </Tooltip>
        </span>
      }
    >
      <MenuItem icon={<ExternalLink />} onSelect={openOutside}>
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
