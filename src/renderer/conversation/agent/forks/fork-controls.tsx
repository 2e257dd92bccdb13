/*
 * Offers two ways to go on from a reply in a new session: a plain fork, or an exploration that can
 * begin with a quoted passage. Both end in one function that asks the desktop API for the fork,
 * puts the new session into the state, opens it and tells what became of the files. Whether the
 * request carries a source label decides between the two: with one the session opens beside its
 * parent, without one it opens by itself. Exploring is offered only where the session's runtime
 * can branch.
 */
import type { AgentForkRequest } from "@riziro/shared/messages";
import { traitsOf } from "@riziro/shared/sessions";
import { atom, useAtomValue, useStore } from "jotai";
import { Compass, GitFork } from "lucide-react";
import { useMemo } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { notePlace } from "../../../lib/hands";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { markCore, openBeside, openSession, type Store } from "../../../state";
import { addToComposer, agentStateOf, agentWorkspacesAtom, showAgentSession } from "../../../state/agents";
import type { PassageControlProps, TurnControlProps } from "../../../timeline";
import { IconButton } from "../../../ui/icon-button";
import { explorationLabel } from "./exploration";

/**
 * Only an exact `true` counts, so a session whose record is not there yet is judged by what
 * `traitsOf` gives for no runtime.
 */
const canBranchAtomOf = ({ record }: ReturnType<typeof agentStateOf>) =>
  atom((get) => traitsOf(get(record)?.agentRuntime).canBranch === true);

/** Beside a passage of a reply: a branch that begins with a question about it. */
export function ExplorePassageButton({ sessionId, messageUuid, quote }: PassageControlProps) {
  const store = useStore();
  const state = agentStateOf(sessionId);
  // The derived atom is kept for as long as `state` is the same object, so that a render does not
  // subscribe to a new one.
  const canBranch = useAtomValue(useMemo(() => canBranchAtomOf(state), [state]));
  const isBusy = useAtomValue(state.isBusy);
  const explore = useAction("创建探索分支失败", async () => {
    // Read before the first await, so it is the passage as it stood at the click, whatever opening
    // the branch does to the page.
    const passage = quote();
    // Without a passage the text is empty and the label falls back to its default. It is thus
    // never empty, and `openFork` still takes the exploration's way.
    const explorationSourceLabel = explorationLabel(passage?.text ?? "");
    const branchId = await openFork(store, { sessionId, upToMessageUuid: messageUuid, explorationSourceLabel });
    // No id means that the branch was not opened here, so there is no composer to put the quote
    // into.
    if (branchId && passage) addToComposer(store, branchId, { quote: passage });
  });
  if (!canBranch || isBusy) return null;
  return (
    <IconButton
      size="small"
      label="探索"
      tooltip="探索：在分支里就这一段追问"
      icon={<Compass />}
      isBusy={explore.isBusy}
      onClick={() => explore.run()}
    />
  );
}

/** Under a reply: the ways to go on from it in another session. */
export function ForkControls({ sessionId, messageUuid, answer }: TurnControlProps) {
  const store = useStore();
  const state = agentStateOf(sessionId);
  const canBranch = useAtomValue(useMemo(() => canBranchAtomOf(state), [state]));
  const request = { sessionId, upToMessageUuid: messageUuid };
  // The request has no source label, which is what makes this a plain fork.
  const fork = useAction("分叉失败", async () => void (await openFork(store, request)));
  const explore = useAction("创建探索分支失败", async () => {
    await openFork(store, { ...request, explorationSourceLabel: explorationLabel(answer) });
  });
  return (
    <>
      <IconButton
        size="small"
        label="从此处分叉"
        tooltip="从此处分叉：带着到这里的对话开一个新会话"
        icon={<GitFork />}
        isBusy={fork.isBusy}
        onClick={() => fork.run()}
      />
      {canBranch && (
        <IconButton
          size="small"
          label="从此处探索"
          tooltip="从此处探索：在分支里追问，结论可以带回主线"
          icon={<Compass />}
          isBusy={explore.isBusy}
          onClick={() => explore.run()}
        />
      )}
    </>
  );
}

/** Answers the new session's id, unless the person works on another Core by now. */
async function openFork(store: Store, request: AgentForkRequest): Promise<string | undefined> {
  // Both are noted before the request, because the person may have moved on or changed the Core
  // while it is awaited.
  const [place, isSameCore] = [notePlace(), markCore(store)];
  const fork = await desktopAPI.forkAgentSession(request);
  // The fork has been made by now, but it belongs to the earlier Core, so the state of the present
  // one must not receive it.
  if (!isSameCore()) return undefined;
  showAgentSession(store, fork);
  const { id, title } = fork;
  if (request.explorationSourceLabel) await openBeside(store, request.sessionId, { sessionId: id, title }, place);
  else await openSession(store, { type: "agent", sessionId: id, title }, place);
  const isInProject =
    store.get(agentWorkspacesAtom).find(({ id }) => id === fork.workspaceId)?.storageMode === "project";
  toast.success(request.explorationSourceLabel ? "已创建探索分支" : "已创建分叉会话", {
    description: isInProject
      ? "项目文件由两个会话共用，不会复制。"
      : "工作文件已按现在的样子复制一份，原会话保持不变。",
  });
  return id;
}
