/*
 * Tells which folder the session works in, or offers to open one while it has neither a workspace
 * folder nor attached directories. Choosing a folder leads into its workspace and may close the
 * tab of this session behind the person. Apart from that, it warns when the host reports that Git
 * is not available.
 */
import { useAtomValue, useStore } from "jotai";
import { FolderOpen } from "lucide-react";
import { desktopAPI } from "../../../lib/desktop-api";
import { noteArrival } from "../../../lib/hands";
import { useHostData } from "../../../lib/use-host-data";
import { closeTabsOf, draftsAtoms } from "../../../state";
import { agentStateOf, agentWorkspacesAtom, isPickingProjectAtom, openProjectFolder } from "../../../state/agents";
import { Button } from "../../../ui/button";
import { enterWorkspace } from "../../sidebar/workspaces/change-workspace";

/**
 * Stands outside the component so that useHostData gets the same function at each drawing.
 */
const readRuntimeStatus = () => desktopAPI.getRuntimeStatus();

/** Before the first message: whose files the agent is about to work on, and the way to a folder of one's own. */
export function WorkingPlace({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const session = useAtomValue(agentStateOf(sessionId).record);
  // Stays undefined while the session or its workspace is not in the store, which below counts as
  // having no folder.
  const folder = useAtomValue(agentWorkspacesAtom).find(({ id }) => id === session?.workspaceId)?.rootPath;
  const isPicking = useAtomValue(isPickingProjectAtom);
  const { value: status } = useHostData("运行环境", readRuntimeStatus);

  // The order matters: the draft is looked up only after the workspace has been entered, so words
  // written in the meantime still keep the tab open. Without a workspace from the picker
  // everything stays as it is.
  async function openFolder(): Promise<void> {
    const workspace = await openProjectFolder(store);
    if (!workspace) return;
    await enterWorkspace(store, workspace, noteArrival());
    // The person went to their folder from here, and left nothing behind.
    if (!store.get(draftsAtoms.agent).has(sessionId)) closeTabsOf(store, [sessionId]);
  }

  // A folder comes first. With none but one attached directory, neither the path nor the offer
  // shows. The Git warning needs an explicit false, so it does not flash up while the status is
  // still being read.
  return (
    <div className="mt-4 flex max-w-full flex-col items-center gap-2 text-control text-muted-foreground">
      {folder ? (
        <p className="wrap-anywhere">
          Agent 将在 <span className="text-foreground select-text">{folder}</span> 里工作
        </p>
      ) : (
        !session?.attachedDirectories?.length && (
          <>
            <p className="text-balance">这个会话从一个空文件夹开始。想让 Agent 处理你自己的文件？</p>
            <span className="flex text-foreground">
              <Button icon={<FolderOpen />} isBusy={isPicking} onClick={() => void openFolder()}>
                打开文件夹…
              </Button>
            </span>
          </>
        )
      )}
      {status?.git.available === false && (
        <p className="text-balance text-warning">
          没有找到 Git，Agent 对文件的改动将无法回退。建议先安装 Git，再重启 Riziro。
        </p>
      )}
    </div>
  );
}
