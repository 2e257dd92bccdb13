/*
 * Builds the actions that the timeline offers on messages, and holds the steps for changing the
 * active branch. A change goes to the host first; then the state tied to the old branch is reset
 * and the newest messages are read again. Switching versions, deleting and jumping to a found
 * message all end on that path. Paths are worked out from the host's tree, because the store may
 * hold only part of a branch.
 */
import { pathThrough } from "@riziro/shared/conversations";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { isStillAt, notePlace } from "../../lib/hands";
import { toast } from "../../lib/toast";
import { focusHome } from "../../state/keys";
import { conversationsAtom, type Store } from "../../state";
import { tellMessage, type MessageActions } from "../../timeline";
import { askAgain, resendEditedMessage, sendChatMessage } from "./sending/send-message";
import { chatStateOf } from "./state/chat-state";
import { readNewest } from "./state/read-messages";
import { moveToAgent } from "./to-agent/move-to-agent";
import { openedTreeAtom } from "./tree/opened-tree";

/** What can be done with the messages of a conversation. While a reply is written its branch stays as it is. */
export function createMessageActions(store: Store, conversationId: string, isReplying: boolean): MessageActions {
  // Only opens the tree and changes nothing in the branch, so it stays available during a reply.
  const onOpenHistory = (messageId: string) => store.set(openedTreeAtom, { conversationId, messageId });
  if (isReplying) return { onOpenHistory };
  const state = chatStateOf(conversationId);

  // With versions [a, b, c], step 1 from b gives place 2, shows c and tells "版本 3 / 3". Step -1
  // from a gives place -1, where there is nothing, so it ends quietly.
  async function showVersion(messageId: string, step: -1 | 1): Promise<void> {
    const versions = versionsOf(store, conversationId, messageId);
    const place = versions.indexOf(messageId) + step;
    const wanted = versions[place];
    if (!wanted) return;
    await showBranch(store, conversationId, await pathVia(conversationId, wanted));
    tellMessage(wanted, `版本 ${place + 1} / ${versions.length}`);
  }

  // Read once when the actions are made, not subscribed to. The welcome conversation is not
  // offered the move to an agent.
  const isWelcome = store.get(conversationsAtom).find(({ id }) => id === conversationId)?.isWelcome;
  return {
    onOpenHistory,
    ...(!isWelcome && { onMoveToAgent: async () => void (await moveToAgent(store, conversationId)) }),
    // Button and form go away with the focus in them; whoever has sent goes on writing.
    onResend(question) {
      void askAgain(store, conversationId, question);
      focusHome();
    },
    onContinue() {
      const text = "请从中断的地方接着写，不要重复已经写过的内容。";
      void sendChatMessage(store, conversationId, { text, attachments: [] });
      focusHome();
    },
    onStartEdit: ({ id }) => store.set(state.editingId, id),
    onCancelEdit() {
      store.set(state.editingId, null);
      focusHome();
    },
    async onSubmitEdit(question, { content, attachments }) {
      // Noted before the wait: storing can take a while, and whoever has gone elsewhere meanwhile
      // should not have the focus pulled back.
      const place = notePlace();
      const isStored = await resendEditedMessage(store, conversationId, question, { text: content, attachments });
      if (isStored && isStillAt(place)) focusHome();
      return isStored;
    },
    onDelete: (messageId) => deleteMessage(store, conversationId, messageId),
    onShowVersion: (messageId, step) =>
      void showVersion(messageId, step).catch((error: unknown) => {
        toast.error("没能切换版本", { description: failureText(error) });
      }),
  };
}

/** `path` leads from a first message down the tree. */
export async function showBranch(store: Store, conversationId: string, path: string[]): Promise<void> {
  // The host must know the new path before the messages are read, or the old branch would be read
  // again.
  await desktopAPI.setActivePath(conversationId, path);
  await showChangedBranch(store, conversationId);
}

/**
 * The excerpt is asked second, for it can show messages that the loaded branch does not contain.
 * Without an entry in either the list is empty, and callers then find no other version.
 */
function versionsOf(store: Store, conversationId: string, messageId: string): readonly string[] {
  const { branch, excerpt } = chatStateOf(conversationId);
  return store.get(branch)?.versions[messageId] ?? store.get(excerpt)?.versions[messageId] ?? [];
}

/**
 * Fetches the tree anew on each call, so the path fits what the host holds at that moment.
 */
export async function pathVia(conversationId: string, messageId: string): Promise<string[]> {
  return pathThrough(await desktopAPI.getBranchTree(conversationId), messageId);
}

/** With all that hangs under it; another version takes its place. A failure is told, not thrown. */
export async function deleteMessage(store: Store, conversationId: string, messageId: string): Promise<void> {
  const versions = versionsOf(store, conversationId, messageId);
  // The last version that is not the deleted one: of [a, b, c], deleting c leaves b and deleting a
  // leaves c. It is picked before the deletion, from the lists still in the store.
  const heir = versions.findLast((id) => id !== messageId);
  try {
    await desktopAPI.deleteMessage(conversationId, messageId);
    // The tree is read after the deletion, so the path is built from what is left. Without another
    // version no path is set here.
    if (heir) await desktopAPI.setActivePath(conversationId, await pathVia(conversationId, heir));
  } catch (error) {
    toast.error("删除消息失败", { description: failureText(error) });
  }
  // Runs after a failure too. The deletion may have gone through and only the path failed, so the
  // view is taken from the host either way.
  await showChangedBranch(store, conversationId);
}

/**
 * An excerpt left in place would go on covering the branch that is read here, and an old error or
 * reply would stand under messages it does not belong to.
 */
function showChangedBranch(store: Store, conversationId: string): Promise<void> {
  const { error, reply, excerpt } = chatStateOf(conversationId);
  store.set(error, null);
  store.set(reply, null);
  store.set(excerpt, null);
  return readNewest(store, conversationId);
}
