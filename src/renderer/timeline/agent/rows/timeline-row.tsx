/*
 * Turns one timeline item into its row. The outer component puts the item's key on the element and
 * shields the row from needless redrawing, while the inner one picks the view, first by the item's
 * type and then, for what is left, by marks on its message. What is known about the run reaches
 * only the assistant's turns.
 */
import { groupPreviewText, isRelayedUserMessage } from "@riziro/shared/transcripts";
import { memo } from "react";
import { MessageFrame } from "../../message/message-frame";
import type { AgentActions } from "../agent-timeline-props";
import type { TimelineItem } from "../model/timeline-items";
import { TurnView } from "../turn/turn-view";
import { Divider, GoalUpdateNotice, SystemNotice, TaskTriggerNotice } from "./notices";
import { AgentUserMessage } from "./user-prompt";

interface TimelineRowProps {
  item: TimelineItem;
  /** The run that goes on has written it. */
  isLive: boolean;
  /** The agent has answered, and its work goes on in the background. */
  isAwaiting: boolean;
  /** Given to the turn that a run is adding to: when the run began. */
  runningSince: number | undefined;
  actions: AgentActions | undefined;
}

/**
 * memo compares the props shallowly, so an unchanged row is skipped only if its item and actions
 * are still the same objects.
 */
export const TimelineRow = memo(function TimelineRow(props: TimelineRowProps) {
  return (
    <div data-message-id={props.item.key}>
      <RowContent {...props} />
    </div>
  );
});

function RowContent({ item, isLive, isAwaiting, runningSince, actions }: TimelineRowProps) {
  const id = item.key;
  if (item.type === "system") return <SystemNotice message={item.message} />;
  if (item.type === "assistant-turn") {
    return (
      <MessageFrame message={{ id, role: "assistant" }} isStreaming={isLive}>
        <TurnView turn={item} isLive={isLive} isAwaiting={isAwaiting} runningSince={runningSince} actions={actions} />
      </MessageFrame>
    );
  }
  // Just the user's side is left here, and the first match wins: a message with _goalIteration
  // becomes a divider even if it is relayed too. The plain prompt has to stay last.
  const { message } = item;
  if (message._goalIteration) return <Divider>{groupPreviewText(item)}</Divider>;
  if (message._goalUpdate) return <GoalUpdateNotice message={message} />;
  if (isRelayedUserMessage(message)) return <TaskTriggerNotice message={message} />;
  return (
    <MessageFrame message={{ id, role: "user", createdAt: message._createdAt }}>
      <AgentUserMessage id={id} message={message} />
    </MessageFrame>
  );
}
