/*
 * Loads a few recent messages of one conversation and shows them under its title, each cut to a
 * short preview. The title is there from the start; the total, the messages and the notes on
 * failure or emptiness appear as the answer allows.
 */
import { Bot, User } from "lucide-react";
import { useCallback } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";

/**
 * Limits what is asked of the host; the total in the heading comes with the answer and can be
 * larger.
 */
const shownMessages = 6;
/** More than two lines hold. */
const previewLength = 120;

/** What a conversation was last about, for who looks for the right tab. */
export function ConversationGlance({ id, title }: { id: string; title: string }) {
  // Stays the same function until the id changes, so rendering again does not hand useHostData a
  // new loader.
  const load = useCallback(() => desktopAPI.getRecentMessages(id, shownMessages), [id]);
  const { value, failure } = useHostData("标签预览", load);
  return (
    <>
      <header className="flex items-baseline gap-2">
        <span className="min-w-0 flex-1 font-medium wrap-anywhere">{title}</span>
        {value && <span className="shrink-0 text-caption text-muted-foreground tabular-nums">{value.total} 条</span>}
      </header>
      {failure !== null && <p className="mt-2 text-muted-foreground">消息加载失败</p>}
      {value?.messages.length === 0 && <p className="mt-2 text-muted-foreground">暂无消息</p>}
      <ul className="mt-2 flex flex-col gap-2 text-caption text-muted-foreground empty:hidden">
        {value?.messages.map(({ id, role, content }) => (
          <li key={id} className="flex gap-2">
            <span className="mt-0.5 flex shrink-0 *:size-3.5">{role === "user" ? <User /> : <Bot />}</span>
            <span className="line-clamp-2 min-w-0 wrap-anywhere">{content.slice(0, previewLength)}</span>
          </li>
        ))}
      </ul>
    </>
  );
}
