import { useEffect, useEffectEvent } from "react";
import { toast } from "../../../lib/toast";
import { isEditable, isInOverlay } from "../../../state/keys";
import { copyBy } from "../../../timeline/copying/formatted-copy";
import type { PreviewFinder } from "../preview-view";

const isSelectAll = ({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent) =>
  key.toLowerCase() === "a" && ctrlKey !== metaKey && !shiftKey && !altKey;

/**
 * To select all means the file that is shown, and nothing around it. Whoever copies that has all of it, though only what is
 * in sight may be drawn. `isMeant`: keys without another place mean this file.
 */
export function useSelectAll(content: HTMLElement | null, finder: PreviewFinder | null, isMeant: boolean): void {
  const selectAll = useEffectEvent((event: KeyboardEvent) => {
    if (!content || !isMeant || event.defaultPrevented || !isSelectAll(event)) return;
    if (isEditable(event.target) || isInOverlay(event.target)) return;
    event.preventDefault();
    if (finder?.selectAll) finder.selectAll();
    else getSelection()?.selectAllChildren(content);
    // A tab of the browser may only fill the clipboard with the key that copies, and until then all should be read.
    Promise.resolve(finder?.whole?.()).catch(() => {});
  });
  const copy = useEffectEvent((event: ClipboardEvent) => {
    const selection = getSelection();
    // Only "select all" begins and ends around the content and not in it.
    const isAll =
      selection?.isCollapsed === false && [selection.anchorNode, selection.focusNode].every((node) => node === content);
    if (!isAll || !finder?.whole) return;
    event.preventDefault();
    event.stopPropagation();
    const text = finder.whole();
    if (typeof text !== "string") void copyLater(text);
    else if (text) event.clipboardData?.setData("text/plain", text);
    else toast.info(NOTHING);
  });
  useEffect(() => {
    const end = new AbortController();
    window.addEventListener("keydown", (event) => selectAll(event), { signal: end.signal });
    // Before the view, which only knows what it has drawn.
    content?.addEventListener("copy", (event) => copy(event), { signal: end.signal, capture: true });
    return () => end.abort();
  }, [content]);
}

/** Into the clipboard once it has been read. Where nothing stands, nothing takes the place of what was copied before. */
export async function copyLater(reading: Promise<string>): Promise<void> {
  const id = "copied-text";
  let isSlow = false;
  const notice = setTimeout(() => {
    isSlow = true;
    toast.loading("正在读出全文…", { id });
  }, NOTICED_MS);
  try {
    const text = await reading;
    if (!text) return void toast.info(NOTHING, { id });
    try {
      copyBy((clipboard) => clipboard.setData("text/plain", text));
    } catch {
      // The key was pressed too long ago.
      await navigator.clipboard.writeText(text);
    }
    if (isSlow) toast.success("全文已复制", { id });
  } catch (error) {
    console.error("[复制] 复制失败:", error);
    toast.error("复制失败，请再试一次", { id });
  } finally {
    clearTimeout(notice);
  }
}
const NOTICED_MS = 300;
const NOTHING = "这里没有可以复制的文字";
