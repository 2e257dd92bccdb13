import type { ReactNode } from "react";
import { StatusNotice } from "../../ui/status-notice";
import { copySelection } from "../copying/copied-selection";
import { EarlierMessagesLoader } from "../earlier-messages-loader";
import { useEarlierMessages } from "../use-earlier-messages";
import { Conversation, ConversationScrollRegion, ScrollToLatestButton } from "./conversation";
import { FollowIntentWatcher } from "./follow-requests";
import { ConversationScrollRestorer } from "./saved-positions";

interface MessageColumnProps {
  /** Of the conversation or session. */
  id: string;
  isLoaded: boolean;
  /** Something is being written at its end. */
  isGrowing: boolean;
  /** What changes the conversation itself has to wait. */
  isBusy?: boolean;
  hasMore: boolean;
  onLoadMore(): Promise<void>;
  /** Lies over the column, and may use its scroller. */
  navigation: ReactNode;
  children: ReactNode;
}

/** The column in which messages are read: it follows the newest, keeps the reader's place, and loads what was before. */
export function MessageColumn({
  id,
  isLoaded,
  isGrowing,
  isBusy,
  hasMore,
  onLoadMore,
  navigation,
  children,
}: MessageColumnProps) {
  const earlier = useEarlierMessages(hasMore, onLoadMore);
  return (
    <Conversation
      aria-label="消息"
      data-riziro-navigation-region="conversation"
      data-busy={isBusy || undefined}
      resize={isGrowing ? "smooth" : "instant"}
    >
      <ConversationScrollRestorer id={id} isReady={isLoaded} />
      <EarlierMessagesLoader hasMore={hasMore} isLoading={earlier.isLoading} onLoadMore={earlier.load} />
      <FollowIntentWatcher sessionId={id} isLoaded={isLoaded} />
      <ConversationScrollRegion className="chat-column-scrolled min-h-full gap-4 py-6" onCopy={copySelection}>
        {earlier.failure !== null && (
          <StatusNotice message={earlier.failure} onRetry={() => void earlier.load().catch(() => {})} />
        )}
        {children}
        <div aria-hidden className="-mt-4 h-(--covered-bottom) shrink-0" />
      </ConversationScrollRegion>
      <div className="pointer-events-none absolute inset-x-(--scrollbar-size) bottom-0 h-5 bg-linear-to-t from-card" />
      {navigation}
      <ScrollToLatestButton />
    </Conversation>
  );
}
