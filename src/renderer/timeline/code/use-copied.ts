import { useEffect, useRef, useState } from "react";
import { sayAloud } from "../../lib/say-aloud";
import { copyFormatted } from "../copying/formatted-copy";

const shownMs = 2_000;

interface Copied {
  isCopied: boolean;
  /** `html` answers the text's form, for programs that take it. */
  copy(text: string, html?: () => Promise<string>): Promise<void>;
}

/** Copies a text and says for two seconds that it has. `owner` begins the line in the log when it fails. */
export function useCopied(owner?: string): Copied {
  const [isCopied, setIsCopied] = useState(false);
  const end = useRef<number>(undefined);
  useEffect(() => () => clearTimeout(end.current), []);

  async function copy(text: string, html?: () => Promise<string>) {
    try {
      if (html) copyFormatted(text, await html());
      else await navigator.clipboard.writeText(text);
    } catch (error) {
      console.error(`${owner ? `[${owner}] ` : ""}复制失败:`, error);
      return;
    }
    clearTimeout(end.current);
    sayAloud("已复制");
    setIsCopied(true);
    end.current = window.setTimeout(() => setIsCopied(false), shownMs);
  }
  return { isCopied, copy };
}
