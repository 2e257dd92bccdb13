/*
 * Joins the stored messages of a conversation, its live reply and its chosen model, and hands them
 * to the timeline and the composer. Stored messages come from `useStoredMessages`, whose `reload`
 * serves both the retry button and the message actions. The running reply travels as an atom, so
 * the timeline can follow it without this view rendering for every change.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import { useAtomValue, useStore } from "jotai";
import { selectAtom } from "jotai/utils";
import { useMemo } from "react";
import { channelsAtom } from "../lib/channels/channel-list";
import { conversationsAtom } from "../shell/state";
import { ChatTimeline } from "../timeline";
import { StatusNotice } from "../ui/status-notice";
import { ChatComposer } from "./composer/chat-composer";
import { replyAtomOf } from "./live-replies";
import { createMessageActions } from "./message-actions";
import { chosenModel, listModelChoices } from "./model-choice";
import { sendMessage } from "./send-message";
import { useStoredMessages } from "./use-stored-messages";

/** A conversation with a model: its messages, and below them the place to write. */
export function ChatView({ conversationId }: { conversationId: string }) {
  const store = useStore();
  const channels = useAtomValue(channelsAtom);
  // Undefined when the list has no such conversation; the uses below allow for that.
  const conversation = useAtomValue(conversationsAtom).find(({ id }) => id === conversationId);
  const replyAtom = replyAtomOf(conversationId);
  // Selecting the flag alone means a render when streaming starts or ends, not with each piece of
  // text. The memo keeps the selecting atom the same between renders.
  const isReplying = useAtomValue(
    useMemo(() => selectAtom(replyAtom, (reply) => reply?.streaming ?? false), [replyAtom]),
  );
  const { stored, failure, reload, loadMore } = useStoredMessages(conversationId);

  // Until there are channels the list of choices is built from an empty array.
  const choices = useMemo(() => listModelChoices(channels ?? []), [channels]);
  const model = useMemo(() => chosenModel(choices, conversation), [choices, conversation]);
  // Without a model `resend` is no function but the missing value itself. The actions are rebuilt
  // when the model changes, so a resend uses the current one.
  const actions = useMemo(
    () =>
      createMessageActions(conversationId, {
        resend: model && ((question) => void sendMessage(store, model, { conversationId, question })),
        reload,
      }),
    [store, conversationId, model, reload],
  );

  return (
    <div className="flex h-full flex-col">
      {failure !== null && <StatusNotice message={`消息加载失败：${failure}`} onRetry={reload} />}
      <ChatTimeline
        conversationId={conversationId}
        messages={stored?.messages ?? none}
        isLoaded={stored !== null}
        hasMore={stored?.hasMore ?? false}
        onLoadMore={loadMore}
        replyAtom={replyAtom}
        actions={actions}
        contextDividers={conversation?.contextDividers}
      />
      <ChatComposer conversationId={conversationId} choices={choices} model={model} isReplying={isReplying} />
    </div>
  );
}

/**
 * One shared array, so the timeline gets the same `messages` prop on every render before anything
 * is loaded. A literal in its place would be a new value each time.
 */
const none: readonly ConversationMessage[] = [];
