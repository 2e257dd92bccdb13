/*
 * Builds the menu entries for one named file or folder, choosing them by whether it is a
 * directory, whether its session belongs to a Core and what kind of preview its path allows. Each
 * entry passes its deed to `withFile`, which supplies the path to act on, so an entry must use
 * that path and not the one it was named by. The deeds themselves come from the file commands. The
 * entries for applications ask the host for names and icons, and only report the choice back.
 */
import { isCoreSessionId } from "@riziro/shared/core-target";
import type { FileAccess } from "@riziro/shared/messages";
import { getPreviewCapability } from "@riziro/shared/preview";
import { useAtomValue, useStore } from "jotai";
import { AppWindow, Copy, Download, ExternalLink, FolderSearch, Globe, SquarePen } from "lucide-react";
import { useCallback } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import { detachedPreviewsAtom, type FilePreviewRequest } from "../../state";
import { MenuItem } from "../../ui/menu";
import { copyPath, openInBrowser, openInOwnWindow, openOutside, saveHere, showInFolder } from "./file-commands";

interface FileMenuItemsProps {
  /** As it is named. */
  path: string;
  sessionId: string;
  access: FileAccess;
  /**
   * False when absent. A directory gets no entry for opening or saving, so one of a Core is left
   * with copying its path alone.
   */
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
  // Fetched here because `openInBrowser` is a plain function and cannot call hooks.
  const store = useStore();
  // The entry for the built-in browser needs this atom to hold exactly null; any other value hides
  // it.
  const hasTabs = useAtomValue(detachedPreviewsAtom) === null;
  // Swaps one entry for another: files here are shown in their folder, those of a Core are saved
  // as a copy.
  const isFarAway = isCoreSessionId(sessionId);
  const isShownByBrowser = getPreviewCapability(path).human !== "none";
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
          {hasTabs && isShownByBrowser && (
            <MenuItem icon={<Globe />} onSelect={() => withFile((found) => openInBrowser(store, sessionId, found))}>
              在内置浏览器中打开
            </MenuItem>
          )}
          <ApplicationItems
            path={path}
            access={access}
            onOpen={(editor) => withFile((found) => openOutside(found, access, editor))}
          />
        </>
      )}
      {!isFarAway && (
        <MenuItem icon={<FolderSearch />} onSelect={() => withFile((found) => showInFolder(found, access))}>
          在文件夹中显示
        </MenuItem>
      )}
      {isFarAway && !isDirectory && (
        <MenuItem icon={<Download />} onSelect={() => withFile((found) => saveHere(found, access))}>
          保存到这台电脑…
        </MenuItem>
      )}
      <MenuItem icon={<Copy />} onSelect={() => withFile(copyPath)}>
        复制完整路径
      </MenuItem>
    </>
  );
}

/**
 * Counted after the default application is taken out. With four editors found and one of them the
 * default, the other three all appear.
 */
const mostEditors = 3;

interface ApplicationItemsProps {
  path: string;
  access: FileAccess;
  /**
   * Called without a name for the system's default application, with one for a particular editor.
   */
  onOpen(editor?: string): void;
}

/** Names the application once the system has told it. The host asks the system once for each type. */
function ApplicationItems({ path, access, onOpen }: ApplicationItemsProps) {
  // Stays the same function until `path` or `access` changes, so `useHostData` is not handed a new
  // loader at every render.
  const load = useCallback(() => desktopAPI.getDefaultAppForFile(path, access), [path, access]);
  // Without a value the entry still works, under a general label and icon.
  const application = useHostData("默认应用", load).value;
  const editors = useHostData("编辑器", desktopAPI.scanEditors).value ?? [];
  // Editors are scanned for whatever the file is, but offered only for these three kinds.
  const isText = ["text", "markdown", "html"].includes(getPreviewCapability(path).kind);
  return (
    <>
      <MenuItem
        icon={application?.iconDataUrl ? <img alt="" src={application.iconDataUrl} /> : <ExternalLink />}
        onSelect={() => onOpen()}
      >
        {application ? `用 ${application.name} 打开` : "用默认应用打开"}
      </MenuItem>
      {editors
        .filter(({ name }) => isText && name !== application?.name)
        .slice(0, mostEditors)
        .map(({ name }) => (
          <MenuItem key={name} icon={<SquarePen />} onSelect={() => onOpen(name)}>
            用 {name} 打开
          </MenuItem>
        ))}
    </>
  );
}
