import type { ConversationMessage } from "@riziro/shared/messages";
import { useCallback, useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import { EmptyState } from "../../../ui/empty-state";
import { ScrollRegion } from "../../../ui/scroll-region";
import { StatusNotice } from "../../../ui/status-notice";
import { StoredMessage } from "./stored-message";

const firstLimit = 60;
/** The host answers no more recent messages than these at once. Who wants more wants all. */
const longestAnswer = 2000;

/** Leaves the scrollbar its place on both sides, so that title and messages stand under each other. */
const gutter = "[scrollbar-gutter:stable_both-edges]";

interface Reading {
  messages: readonly ConversationMessage[];
  hasMore: boolean;
}

async function readMessages(id: string, limit: number): Promise<Reading> {
  if (limit <= longestAnswer) return desktopAPI.getRecentMessages(id, limit);
  return { messages: await desktopAPI.getBranch(id), hasMore: false };
}

/** A conversation as it is stored, to be read. Older messages come as the reader scrolls up to them. */
export function StoredConversation({ id, title }: { id: string; title: string }) {
  const [limit, setLimit] = useState(firstLimit);
  const load = useCallback(() => readMessages(id, limit), [id, limit]);
  const { value, failure, isLoading, reload } = useHostData<Reading>("对话消息", load);

  return (
    <section data-riziro-navigation-region="conversation" className="flex h-full flex-col">
      <header className={`shrink-0 overflow-hidden ${gutter}`}>
        <h1 className="mx-auto max-w-192 px-6 pt-4 pb-2 text-body font-medium wrap-anywhere select-text">{title}</h1>
      </header>
      {/* Laid out from its end: it opens at the newest message, and what comes in above moves nothing. */}
      <ScrollRegion
        tabIndex={0}
        aria-label="消息"
        className={`flex min-h-0 flex-1 flex-col-reverse outline-none ${gutter}`}
      >
        <div className="mx-auto mb-auto flex w-full max-w-192 flex-col gap-6 px-6 pt-2 pb-10">
          {failure !== null ? (
            <StatusNotice message={`消息加载失败：${failure}`} isLoading={isLoading} onRetry={reload} />
          ) : (
            value?.hasMore && <OlderMessages key={value.messages.length} onReach={() => setLimit(limit * 4)} />
          )}
          {value?.messages.map((message) => (
            <StoredMessage key={message.id} message={message} />
          ))}
          {value?.messages.length === 0 && <EmptyState title="还没有消息" />}
          {!value && failure === null && <StatusNotice isLoading message="正在加载消息…" />}
        </div>
      </ScrollRegion>
    </section>
  );
}

/** Stands above the oldest message that is there, and tells when the reader comes near. */
function OlderMessages({ onReach }: { onReach(): void }) {
  const mark = useRef<HTMLDivElement>(null);
  const reach = useRef(onReach);
  useEffect(() => {
    const watch = new IntersectionObserver(([entry]) => entry!.isIntersecting && reach.current(), {
      root: mark.current!.closest(".riziro-scroll-region"),
      rootMargin: "800px 0px 0px",
    });
    watch.observe(mark.current!);
    return () => watch.disconnect();
  }, []);
  return (
    <div ref={mark}>
      <StatusNotice isLoading message="正在加载更早的消息…" />
    </div>
  );
}
