import { removePatiently } from "@riziro/desktop/files";

/**
 * Removes what a test has left. Where a host or a program has worked, a last file can appear while the folder is being
 * emptied; `rmSync` gives up then, whatever its `maxRetries`, because it looks into a folder only once.
 */
export const removeFolder = (path: string): Promise<void> => removePatiently(path).catch(() => removePatiently(path));
