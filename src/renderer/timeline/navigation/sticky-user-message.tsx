/*
 * Shows a banner with the question above the reader's place and scrolls back to it on a click.
 * `useQuestionAbove` measures the drawn messages on scrolling and on changes of size, and yields
 * an id. The banner looks that id up in `items` for its words and files, so a question that is
 * drawn but not listed gets no banner.
 */
import { useAtomValue } from "jotai";
import { ArrowUpToLine } from "lucide-react";
import { memo, useEffect, useMemo, useState } from "react";
import { useAppSetting } from "../../state/settings/app-settings";
import { userAvatarAtom } from "../../state/user-profile";
import { FileTypeIcon } from "../../ui/file-type-icon";
import { UserAvatar } from "../../ui/user-avatar";
import type { ListedMessage } from "../one-line/message-line";
import { messagePreview } from "../one-line/message-preview";
import { useConversationScroll } from "../scroller/conversation";
import { findElementByAttribute, firstVisible } from "../scroller/scroll-position";

const TOP_OFFSET = 24;
/** A question that begins this near the top says itself what follows, and must not be covered. */
const NEAR_TOP = 64;

/** Keeps the question in sight whose answer is being read; a click goes back to it. */
export const StickyUserMessageBanner = memo(function StickyUserMessageBanner(props: {
  items: readonly ListedMessage[];
}) {
  const { items } = props;
  const { scrollRef, navigate } = useConversationScroll();
  const avatar = useAtomValue(userAvatarAtom);
  // Only an explicit `false` turns the banner off; a setting without a value leaves it on.
  const id = useQuestionAbove(useAppSetting("stickyUserMessageEnabled") !== false);
  const question = useMemo(() => id && items.findLast((item) => item.id === id), [items, id]);
  if (!question) return null;
  // The files are taken out before the preview is made, because `messagePreview` would give their
  // names for a question without words, and they would stand here twice.
  const { attachments: files = [], ...spoken } = question;
  const words = messagePreview(spoken);

  function goBack() {
    const region = scrollRef.current;
    const row = region && findElementByAttribute(region, "data-message-id", id!);
    if (!row) return;
    // Both rectangles are relative to the window, so their difference is the way from the region's
    // top. With the region at 100, the row at -500 and `scrollTop` at 900 it is -600, and the goal
    // becomes 900 - 600 - 24 = 276.
    const distance = row.getBoundingClientRect().top - region.getBoundingClientRect().top;
    // The banner goes away, and the keys are to go on working.
    region.focus({ preventScroll: true, focusVisible: false });
    navigate(Math.max(0, region.scrollTop + distance - TOP_OFFSET));
  }
  return (
    <div data-sticky-question className="absolute inset-x-(--scrollbar-size) top-0 z-5 animate-appear bg-card py-1">
      <div className="chat-column-scrolled">
        <button
          type="button"
          aria-label="回到这条用户消息"
          onClick={goBack}
          className="flex min-h-8 w-full items-center gap-2 rounded-md bg-muted px-3 py-1.5 text-start text-control text-muted-foreground -outline-offset-2 transition-colors hover:text-foreground"
        >
          <UserAvatar avatar={avatar} size={18} />
          <span className="min-w-0 flex-1">
            {(words || files.length === 0) && <span className="line-clamp-2 wrap-anywhere">{words || "(空消息)"}</span>}
            {files.length > 0 && (
              <span className="flex max-h-5 flex-wrap gap-x-3 overflow-hidden text-caption">
                {files.map(({ filename }, index) => (
                  <span key={index} className="flex h-5 max-w-60 items-center gap-1">
                    <FileTypeIcon name={filename} />
                    <span className="truncate">{filename}</span>
                  </span>
                ))}
              </span>
            )}
          </span>
          <ArrowUpToLine aria-hidden className="size-3.5 shrink-0" />
        </button>
      </div>
    </div>
  );
});

/** The id of the last question that has left the view at its top. */
function useQuestionAbove(isEnabled: boolean): string | undefined {
  const { scrollRef, contentRef } = useConversationScroll();
  const [id, setId] = useState<string>();
  useEffect(() => {
    const region = scrollRef.current;
    if (!isEnabled || !region || !contentRef.current) return;
    // Reads positions from the page on each call. Setting the same id again causes no new drawing,
    // so scrolling within one answer costs only the measuring.
    function measure() {
      const { top } = region!.getBoundingClientRect();
      const questions = region!.querySelectorAll('[data-message-role="user"]');
      const next = firstVisible(questions, { top, bottom: Infinity });
      // A question whose top already lies above the region's counts as near too, since its
      // distance is below `NEAR_TOP`.
      const isNextNear = next !== undefined && next.getBoundingClientRect().top < top + NEAR_TOP;
      // The one before `next`: if `next` is at index 2, this is index 1. With no `next`, all
      // questions lie above and the last is taken; if `next` is the first, index -1 gives
      // undefined and no banner.
      const above = questions[(next ? Array.prototype.indexOf.call(questions, next) : questions.length) - 1];
      setId(isNextNear ? undefined : above?.closest<HTMLElement>("[data-message-id]")?.dataset.messageId);
    }
    const sizes = new ResizeObserver(measure);
    // The observer also reports once when it starts to observe, which gives the first measurement
    // before anyone scrolls. Later it reports as a growing reply changes the height.
    sizes.observe(contentRef.current);
    region.addEventListener("scroll", measure, { passive: true });
    return () => {
      sizes.disconnect();
      region.removeEventListener("scroll", measure);
    };
  }, [isEnabled, scrollRef, contentRef]);
  // The state keeps its last id after the setting is turned off, so it is held back here.
  return isEnabled ? id : undefined;
}
