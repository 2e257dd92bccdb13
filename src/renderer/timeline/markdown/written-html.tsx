import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import Markdown from "react-markdown";
import { markdownSyntax } from "../../lib/markdown/syntax";
import { writtenFormulas } from "./written-formulas";
import { writtenText } from "./written-text";

/** A text for other programs: its form alone, without our looks and controls. */
export function writtenHtmlOf(markdown: string): string {
  const page = document.createElement("div");
  const root = createRoot(page);
  flushSync(() =>
    root.render(<Markdown remarkPlugins={[...markdownSyntax, writtenText, writtenFormulas]}>{markdown}</Markdown>),
  );
  // An editor would show it as an empty line.
  const html = page.innerHTML.replaceAll("\n</code></pre>", "</code></pre>");
  root.unmount();
  return html;
}
