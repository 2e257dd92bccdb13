import { useAtomValue } from "jotai";
import { useEffect, useEffectEvent } from "react";
import { workingSessionsAtom } from "../../state/agents";
import { useTextFiles, type TextFolder } from "../text-files";

/** Files in which agents write too: they are read again whenever one of them begins, waits or has ended. */
export function useMemoryFiles(folder: TextFolder) {
  const files = useTextFiles(folder);
  const working = useAtomValue(workingSessionsAtom);
  const follow = useEffectEvent(files.reload);
  useEffect(() => follow(), [working]);
  return files;
}
