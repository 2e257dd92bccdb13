/** The two views that list files: what is the session's, and what all sessions of the workspace have. */
import { useAtomValue, useStore } from "jotai";
import { FilePlus2, FolderOpen, FolderPlus } from "lucide-react";
import type { ReactNode } from "react";
import { FileDropZone, openOutside, shareFiles, useFilePicker } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { chooseFolder, isOnRemoteCoreAtom } from "../../../state";
import { IconButton } from "../../../ui/icon-button";
import { Section } from "./section";
import { usePlaces, type AttachedPaths } from "./session-places";
import { AttachedTree, FolderTree } from "./tree/file-tree";

/**
 * Folders and files attached here belong to this session alone, as each call carries its id. The
 * attached paths are read from the context and not updated here, so a change shows when the
 * session record changes.
 */
export function SessionFiles() {
  const { sessionId, ownFolder, attachedToSession } = usePlaces();
  const attach = (directoryPath: string) => desktopAPI.attachDirectory({ sessionId, directoryPath });
  return (
    <>
      <FolderSection title="会话文件" path={ownFolder} emptyHint="发给 Agent 的文件和它为本会话写的文件会出现在这里">
        <AttachButton label="为本会话附加文件夹" attach={attach} />
      </FolderSection>
      <AttachedSections
        attached={attachedToSession}
        detachDirectory={(directoryPath) => desktopAPI.detachDirectory({ sessionId, directoryPath })}
        detachFile={(filePath) => desktopAPI.detachFile({ sessionId, filePath })}
      />
    </>
  );
}

/**
 * The project section appears only when the session works outside its own folder. The drop zone
 * surrounds the shared folder's section alone, so files dropped on the project or on attached
 * folders are not shared through it. Attached paths come from the panel's load and follow its
 * version.
 */
export function WorkspaceFiles() {
  const { workspaceSlug, cwd, ownFolder, sharedFolder, attachedToWorkspace } = usePlaces();
  const attach = (directoryPath: string) => desktopAPI.attachWorkspaceDirectory({ workspaceSlug, directoryPath });
  const isOnCore = useAtomValue(isOnRemoteCoreAtom);
  // Dropped and picked files both go through this action, so they share one busy state and one
  // failure message. Folders are optional, and the last argument tells shareFiles whether the core
  // is remote.
  const share = useAction("没能加入工作区文件", (files: File[], folders?: File[]) =>
    shareFiles(workspaceSlug, files, folders, { isFarAway: isOnCore }),
  );
  const { picker, askForFiles } = useFilePicker(share.run);
  return (
    <>
      {cwd !== ownFolder && <FolderSection title="项目文件" path={cwd} emptyHint="目录为空" />}
      <FileDropZone onFiles={share.run} hint="松开以加入工作区文件">
        <FolderSection title="工作区文件" path={sharedFolder} emptyHint="放在这里的文件，工作区的每个会话都能用">
          <IconButton
            size="small"
            label="添加文件到工作区"
            icon={<FilePlus2 />}
            isBusy={share.isBusy}
            onClick={askForFiles}
          />
          <AttachButton label="为整个工作区附加文件夹" attach={attach} />
        </FolderSection>
        {picker}
      </FileDropZone>
      <AttachedSections
        attached={attachedToWorkspace}
        detachDirectory={(directoryPath) => desktopAPI.detachWorkspaceDirectory({ workspaceSlug, directoryPath })}
        detachFile={(filePath) => desktopAPI.detachWorkspaceFile({ workspaceSlug, filePath })}
      />
    </>
  );
}

interface FolderSectionProps {
  title: string;
  path: string;
  emptyHint: string;
  children?: ReactNode;
}

/**
 * A titled tree of one folder. Buttons given as children stand before the one that opens the
 * folder outside, which is left out while the app is on a remote core.
 */
function FolderSection({ title, path, emptyHint, children }: FolderSectionProps) {
  const { access } = usePlaces();
  const isOnCore = useAtomValue(isOnRemoteCoreAtom);
  // The access object from the context goes along with the path, so the request names the session
  // it is made for.
  const open = (
    <IconButton
      size="small"
      label="打开所在文件夹"
      icon={<FolderOpen />}
      onClick={() => void openOutside(path, access)}
    />
  );
  return (
    <Section
      title={title}
      actions={
        <>
          {children}
          {!isOnCore && open}
        </>
      }
    >
      <FolderTree label={title} path={path} emptyHint={emptyHint} />
    </Section>
  );
}

/**
 * The label serves twice, as the button's name and as the title of the folder chooser. What the
 * folder is attached to is up to the attach function: the session's view binds it to a session id,
 * the workspace's view to a slug.
 */
function AttachButton({ label, attach }: { label: string; attach(path: string): Promise<unknown> }) {
  const store = useStore();
  const { run, isBusy } = useAction("附加文件夹失败", async () => {
    const chosen = await chooseFolder(store, { title: label });
    // Without a choice nothing is attached and no failure is raised. Awaiting the call keeps the
    // button busy until it has ended and lets a rejection reach the action.
    if (chosen) await attach(chosen);
  });
  return <IconButton size="small" label={label} icon={<FolderPlus />} isBusy={isBusy} onClick={() => run()} />;
}

/**
 * The detach functions arrive already bound to a session or a workspace, so the same sections
 * serve both views and hand over nothing but the path.
 */
interface AttachedSectionsProps {
  attached: AttachedPaths;
  detachDirectory(path: string): Promise<unknown>;
  detachFile(path: string): Promise<unknown>;
}

/**
 * A kind without entries gets no section, so with nothing attached this renders nothing. Files and
 * directories need separate trees because each has its own detach call and isDirectory holds for a
 * whole tree.
 */
function AttachedSections({ attached: { directories, files }, detachDirectory, detachFile }: AttachedSectionsProps) {
  return (
    <>
      {files.length > 0 && (
        <Section title="附加文件（Agent 可以按原路径读取）">
          <AttachedTree label="附加文件" paths={files} isDirectory={false} onDetach={detachFile} />
        </Section>
      )}
      {directories.length > 0 && (
        <Section title="附加目录（Agent 可以读取并操作此外部文件夹）">
          <AttachedTree label="附加目录" paths={directories} isDirectory onDetach={detachDirectory} />
        </Section>
      )}
    </>
  );
}
