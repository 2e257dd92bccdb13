import { useStore } from "jotai";
import { useEffect } from "react";
import { findFile, openOutside } from "../attachments";
import { failureText } from "../lib/failure-text";
import { notePlace } from "../lib/hands";
import { addressOfLink } from "../lib/link-address";
import { legibleName, parentOf } from "../lib/paths";
import { toast } from "../lib/toast";
import { detachedPreviewsAtom, openFilePreview, previewAround, type Store } from "../state";
import { fileAtAddress } from "../timeline";

interface ShownDocument {
  sessionId: string;
  filePath: string;
}

/**
 * Shows nothing; opens the files that links in a shown document name. Viewers draw such links as they stand in the
 * document, and the browser would follow them. In a window of its own the document's session is given.
 */
export function DocumentLinks({ sessionId }: { sessionId?: string }) {
  const store = useStore();
  useEffect(() => {
    function onClick(event: MouseEvent): void {
      const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement);
      // In a text that is being written a click sets the cursor.
      const isMeant = link && (!link.isContentEditable || event.ctrlKey || event.metaKey);
      const address = link?.getAttribute("href") ?? (link ? addressOfLink(link) : "");
      const file = isMeant && !event.defaultPrevented ? fileAtAddress(address) : undefined;
      if (!file) return;
      const own = sessionId && store.get(detachedPreviewsAtom)?.at(-1);
      const shown = own ? { sessionId, filePath: own.filePath } : previewAround(store, link!);
      const isRooted = /^([\\/~]|[a-z]:)/i.test(file.path);
      if (!shown && !isRooted) return;
      event.preventDefault();
      // A note of the person's own belongs to no session that could show the file.
      if (!shown) return void openOutside(file.path, {});
      open(store, shown, file).catch((error: unknown) =>
        toast.error(`不能打开“${legibleName(file.path)}”`, { description: failureText(error) }),
      );
    }
    window.addEventListener("click", onClick);
    return () => window.removeEventListener("click", onClick);
  }, [store, sessionId]);
  return null;
}

async function open(
  store: Store,
  { sessionId, filePath }: ShownDocument,
  { path, line }: { path: string; line?: number },
) {
  const place = notePlace();
  const found = await findFile(path, { sessionId, candidateBasePaths: [parentOf(filePath)] });
  if (!found) return void toast.error(`未找到文件：${legibleName(path)}`);
  openFilePreview(store, sessionId, { filePath: found, readOnly: true, ...(line && { line }) }, place);
}
