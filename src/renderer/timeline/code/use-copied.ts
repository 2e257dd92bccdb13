import { useEffect, useRef, useState } from "react";

const shownMs = 2_000;

/** Copies a text and says for two seconds that it has. `owner` begins the line in the log when it fails. */
export function useCopied(owner?: string): { isCopied: boolean; copy(text: string): Promise<void> } {
  const [isCopied, setIsCopied] = useState(false);
  const end = useRef<number>(undefined);
  useEffect(() => () => clearTimeout(end.current), []);

  async function copy(text: string) {
    try {
      await navigator.clipboard.writeText(text);
    } catch (error) {
      console.error(`${owner ? `[${owner}] ` : ""}复制失败:`, error);
      return;
    }
    clearTimeout(end.current);
    setIsCopied(true);
    end.current = window.setTimeout(() => setIsCopied(false), shownMs);
  }
  return { isCopied, copy };
}
