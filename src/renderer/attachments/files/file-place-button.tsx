/*
 * Offers a single button for a file's place, which saves a copy when the session belongs to a Core
 * and otherwise shows the file in the system's file manager.
 */
import { isCoreSessionId } from "@riziro/shared/core-target";
import type { FileAccess } from "@riziro/shared/messages";
import { Download, FolderOpen } from "lucide-react";
import { useAction } from "../../lib/use-action";
import { IconButton } from "../../ui/icon-button";
import { saveHere, showInFolder } from "./file-commands";

/** Shows where the file lies. One of a Core comes here as a copy instead. */
export function FilePlaceButton({ path, access }: { path: string; access: FileAccess }) {
  // Wrapped as an action so that the button can show it is busy while the copy is being saved.
  const save = useAction("文件没有保存", () => saveHere(path, access));
  return isCoreSessionId(access.sessionId ?? "") ? (
    <IconButton
      size="small"
      label="保存到这台电脑"
      icon={<Download />}
      isBusy={save.isBusy}
      onClick={() => save.run()}
    />
  ) : (
    <IconButton
      size="small"
      label="打开文件所在位置"
      tooltip="在文件管理器中显示"
      icon={<FolderOpen />}
      onClick={() => void showInFolder(path, access)}
    />
  );
}
