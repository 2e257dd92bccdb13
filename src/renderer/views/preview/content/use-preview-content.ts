import type { FileAccess } from "@riziro/shared/messages";
import { useCallback } from "react";
import { useHostData } from "../../../lib/use-host-data";
import type { PreviewViewProps } from "../preview-view";
import { cacheKeyOf, keepContent, keptContent } from "./preview-cache";

/** Of a larger file each tab has its own. */
const LARGEST_KEPT = 4 * 1024 * 1024;

/**
 * What a view reads of its file. After the file has changed the former content stays until the new one has come, and a
 * tab that is shown again begins with what it last had. `read` must stay the same function, as those of `desktopAPI` do.
 */
export function usePreviewContent<Value>(
  name: string,
  { filePath, access, revision, size }: Pick<PreviewViewProps, "filePath" | "access" | "revision" | "size">,
  read: (filePath: string, access: FileAccess) => Promise<Value>,
) {
  const key = cacheKeyOf(name, { filePath, access });
  const load = useCallback(async () => {
    const kept = keptContent(key);
    if (kept?.revision === revision) return kept.value as Value;
    const value = await read(filePath, access);
    // Nothing is an answer for now: the file may be on its way back.
    if (value !== null && size <= LARGEST_KEPT) keepContent(key, { revision, value });
    return value;
  }, [key, revision, size, read, filePath, access]);
  const data = useHostData(name, load);
  const value = data.value ?? ((data.isLoading ? keptContent(key)?.value : null) as Value | null | undefined) ?? null;
  return { ...data, value };
}
