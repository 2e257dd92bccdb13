/*
 * Moves an agent session to another workspace, in a dialog that is open while `movedSessionIdAtom`
 * names a known session. `opening` holds that session's id, the workspace it came from and the
 * chosen target, and it outlasts the atom's reset until the dialog has closed. Confirming waits
 * for the move, shows the returned session, unfolds the target and only then clears the atom.
 * `ProcessWarning` separately loads the number of running processes.
 */
import { useAtom, useAtomValue, useStore } from "jotai";
import { useCallback, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { useHostData } from "../../../lib/use-host-data";
import { agentSessionsByIdAtom, isProjectFolder, showAgentSession } from "../../../state/agents";
import { FormDialog } from "../../../ui/form-dialog";
import { Notice } from "../../../ui/notice";
import { Select } from "../../../ui/select";
import { movedSessionIdAtom } from "../sidebar-atoms";
import { setFolded } from "./change-workspace";
import { sortedWorkspacesAtom } from "./workspace-order";

export function MoveSessionDialog() {
  const store = useStore();
  const [sessionId, setSessionId] = useAtom(movedSessionIdAtom);
  const session = useAtomValue(agentSessionsByIdAtom).get(sessionId ?? "");
  const workspaces = useAtomValue(sortedWorkspacesAtom);
  const [opening, setOpening] = useState<{ sessionId: string; fromId: unknown; targetId?: string }>();
  // `fromId` is noted once per session, so a change of its `workspaceId` by the move does not
  // reshuffle source and candidates while the dialog fades. A different session also drops the
  // earlier target.
  if (session && opening?.sessionId !== session.id) setOpening({ sessionId: session.id, fromId: session.workspaceId });

  const source = workspaces.find(({ id }) => id === opening?.fromId);
  const candidates = workspaces.filter((workspace) => !workspace.archived && workspace !== source);
  // Looked up among the candidates each time: a target that gets archived meanwhile becomes
  // undefined and disables the submit button.
  const target = candidates.find(({ id }) => id === opening?.targetId);

  const move = useAction("迁移失败", async () => {
    if (!session || !target) return;
    const input = { sessionId: session.id, targetWorkspaceId: target.id };
    showAgentSession(store, await desktopAPI.moveAgentSessionToWorkspace(input));
    // Unfolded so that the moved session is not hidden in a folded workspace.
    setFolded(store, target.id, false);
    setSessionId(null);
    toast.success("会话已迁移", { description: `已迁移到「${target.name}」` });
  });
  // While the move runs, the dialog cannot be closed.
  const close = () => !move.isBusy && setSessionId(null);

  return (
    <FormDialog
      isOpen={session !== undefined}
      size="small"
      title="迁移到其他工作区"
      description="选择目标工作区，会话将完整迁移过去。"
      onClose={close}
      onClosed={() => setOpening(undefined)}
      submitLabel={move.isBusy ? "迁移中..." : "确认迁移"}
      canSubmit={target !== undefined}
      isBusy={move.isBusy}
      onSubmit={move.run}
    >
      <div className="flex flex-col gap-3">
        {opening && <ProcessWarning sessionId={opening.sessionId} />}
        {candidates.length === 0 ? (
          <p className="text-muted-foreground">没有其他可用的工作区，请先创建新的工作区。</p>
        ) : (
          <Select
            aria-label="目标工作区"
            placeholder="选择目标工作区"
            options={candidates.map(({ id, name }) => ({ value: id, label: name }))}
            value={target?.id ?? null}
            disabled={move.isBusy}
            onChange={(targetId) => setOpening({ ...opening!, targetId })}
          />
        )}
        {candidates.length > 0 && (
          <p className="text-caption text-muted-foreground">
            {source && isProjectFolder(source) && "Agent 写在项目文件夹里的文件留在原处。"}
            迁移之前那些轮次对文件的改动将不能再回退。
          </p>
        )}
      </div>
    </FormDialog>
  );
}

function ProcessWarning({ sessionId }: { sessionId: string }) {
  const load = useCallback(() => desktopAPI.getSessionProcessCount(sessionId), [sessionId]);
  const { value: count } = useHostData("会话的进程", load);
  // Covers both a count not loaded yet and a count of zero.
  if (!count) return null;
  return (
    <Notice tone="warning">
      该会话有 <b>{count}</b> 个运行中的后台进程 （如 dev
      server）。直接迁移可能因文件占用失败（EPERM），建议先停止这些进程再迁移。
    </Notice>
  );
}
