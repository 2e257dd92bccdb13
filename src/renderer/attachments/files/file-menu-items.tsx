import type { FileAccess } from "@riziro/shared/messages";
import { AppWindow, Copy, ExternalLink, FolderSearch } from "lucide-react";
import { useCallback } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import type { FilePreviewRequest } from "../../state";
import { MenuItem } from "../../ui/menu";
import { copyPath, openInOwnWindow, openWithDefaultApp, showInFolder } from "./file-commands";

interface FileMenuItemsProps {
  /** As it is named. */
  path: string;
  sessionId: string;
  access: FileAccess;
  isDirectory?: boolean;
  /** Where only a search tells which file is meant, each entry finds it first. */
  withFile?(deed: (found: string) => Promise<unknown>): void;
  /** How it is previewed; as itself when absent. */
  preview?: Partial<FilePreviewRequest>;
}

/** Everything but the click itself: the same entries in every menu of a file. */
export function FileMenuItems({
  path,
  sessionId,
  access,
  isDirectory = false,
  withFile = (deed) => void deed(path),
  preview,
}: FileMenuItemsProps) {
  return (
    <>
      {!isDirectory && (
        <>
          <MenuItem
            icon={<AppWindow />}
            onSelect={() => withFile((filePath) => openInOwnWindow(sessionId, { ...preview, filePath }))}
          >
            在新窗口打开
          </MenuItem>
          <DefaultAppMenuItem
            {...{ path, access }}
            onSelect={() => withFile((found) => openWithDefaultApp(found, access))}
          />
        </>
      )}
      <MenuItem icon={<FolderSearch />} onSelect={() => withFile((found) => showInFolder(found, access))}>
        在文件夹中显示
      </MenuItem>
      <MenuItem icon={<Copy />} onSelect={() => withFile(copyPath)}>
        复制完整路径
      </MenuItem>
    </>
  );
}

/** Names the application once the system has told it. The host asks the system once for each type. */
function DefaultAppMenuItem({ path, access, onSelect }: { path: string; access: FileAccess; onSelect(): void }) {
  const load = useCallback(() => desktopAPI.getDefaultAppForFile(path, access), [path, access]);
  const application = useHostData("默认应用", load).value;
  return (
    <MenuItem
      icon={application?.iconDataUrl ? <img alt="" src={application.iconDataUrl} /> : <ExternalLink />}
      onSelect={onSelect}
    >
      {application ? `用 ${application.name} 打开` : "用默认应用打开"}
    </MenuItem>
  );
}
