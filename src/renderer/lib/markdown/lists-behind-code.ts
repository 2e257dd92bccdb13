import { codeIndented } from "micromark-core-commonmark";
import type { Processor } from "unified";

/**
 * Only a paragraph goes on over "2. 启动" and over a sign without words. The parser takes indented code for one, since that
 * may still be going on, too; it does not ask what is only a part.
 */
export function listsBehindCode(this: Processor): void {
  const settings = this.data() as { micromarkExtensions?: object[] };
  const code = { ...codeIndented, partial: true };
  const [tab, restOfTab, blank] = [-2, -1, 32];
  (settings.micromarkExtensions ??= []).push({ flowInitial: { [tab]: code, [restOfTab]: code, [blank]: code } });
}
