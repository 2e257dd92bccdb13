import { groupPreviewText, groupSdkMessages } from "@riziro/session-core";
import { useAtomValue } from "jotai";
import { Conversation, ConversationScrollRegion } from "../scroller/conversation";
import type { AgentTimelineProps } from "./agent-timeline-props";

export default function LoadedAgentTimeline({ messagesAtom, isLoaded, emptyState, children }: AgentTimelineProps) {
  const items = groupSdkMessages(useAtomValue(messagesAtom));
  return (
    <Conversation aria-label="消息" data-riziro-navigation-region="conversation" resize="instant">
      <ConversationScrollRegion className="chat-column-scrolled min-h-full gap-4 py-6">
        {items.map((item, index) => (
          <p key={index}>{groupPreviewText(item)}</p>
        ))}
        {isLoaded && items.length === 0 && emptyState}
        {children}
      </ConversationScrollRegion>
    </Conversation>
  );
}
