/*
 * Puts a notice about the session's project before its content. A missing folder replaces the
 * content, while undecided requests only stand above it. When the folder is found again, the
 * history is refreshed.
 */
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtomValue, useStore } from "jotai";
import { useEffect, useRef, type ReactNode } from "react";
import {
  agentWorkspacesAtom,
  isPickingProjectAtom,
  refreshHistory,
  relocateProject,
  reviewedProjectIdAtom,
  useProjectStatus,
} from "../../state/agents";
import { focusHome } from "../../state/keys";
import { Button } from "../../ui/button";
import { Notice } from "../../ui/notice";

/** What the person must know of the session's project before they go on. Its folder being away explains the `children`. */
export function ProjectNotice({ session, children }: { session: AgentSessionRecord; children: ReactNode }) {
  const store = useStore();
  const workspace = useAtomValue(agentWorkspacesAtom).find(({ id }) => id === session.workspaceId);
  const isPicking = useAtomValue(isPickingProjectAtom);
  // Called even without a workspace, because hooks must run in the same order on every render; the
  // early return comes after them.
  const { isAway, claims } = useProjectStatus(workspace);
  // Only claims without a decision count: one decided and two open give 2.
  const undecided = claims.filter(({ decision }) => !decision).length;

  // The value of the previous effect run. It starts as false, so a folder that was there from the
  // beginning causes no refresh; only going from away to present does.
  const wasAway = useRef(false);
  useEffect(() => {
    if (wasAway.current && !isAway) void refreshHistory(store, session.id);
    wasAway.current = isAway;
  }, [store, session.id, isAway]);

  // An unknown workspace gives nothing to warn of, so the content appears alone.
  if (!workspace || (!isAway && undecided === 0)) return children;
  // The missing folder goes first: open requests are not mentioned until it is back.
  return (
    <>
      <div className="mx-auto w-full max-w-(--chat-width) shrink-0 px-4 pt-3">
        {isAway ? (
          <Notice
            tone="warning"
            title="找不到项目文件夹"
            actions={
              <Button
                isBusy={isPicking}
                onClick={() => void relocateProject(store, workspace.id).then((found) => found && focusHome())}
              >
                重新定位…
              </Button>
            }
          >
            {workspace.rootPath ?? `「${workspace.name}」的文件夹`}{" "}
            已被移动、改名，或所在的磁盘没有连接。会话记录保存在那个文件夹里，找到它就能继续。
          </Notice>
        ) : (
          <Notice
            title={`这个项目的配置有 ${undecided} 项请求等待你确认`}
            actions={<Button onClick={() => store.set(reviewedProjectIdAtom, workspace.id)}>查看请求</Button>}
          >
            它们可能来自别人，在你允许之前不会生效。
          </Notice>
        )}
      </div>
      {!isAway && children}
    </>
  );
}
