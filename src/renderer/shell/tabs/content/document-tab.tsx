/*
 * Reads one of two built-in texts from the host and draws it as Markdown with a table of contents
 * that can be folded away. The type of the tab picks the reader, and its title names the text in
 * the failure notice. Whether the contents are open is held in an atom, so the choice outlives
 * this view.
 */
import { useAtom } from "jotai";
import { List } from "lucide-react";
import { useRef } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import type { TabRecord } from "../../../state";
import { IsFileContext } from "../../../timeline/markdown/is-file";
import { MessageMarkdown } from "../../../timeline/markdown/message-markdown";
import { DocumentToc } from "../../../ui/document-toc/document-toc";
import { documentTocOpenAtom } from "../../../ui/document-toc/toc-open";
import { IconButton } from "../../../ui/icon-button";
import { ScrollRegion } from "../../../ui/scroll-region";
import { StatusNotice } from "../../../ui/status-notice";

/** What Riziro brings along to read. */
const documents = { tutorial: desktopAPI.getTutorialContent, "frp-guide": desktopAPI.getFrpGuideContent };

export function DocumentTab({ tab: { type, title } }: { tab: TabRecord }) {
  // The cast holds only for tabs of a type that is a key of documents; for another type there
  // would be no reader to pass on.
  const { value: text, failure, reload } = useHostData(title, documents[type as keyof typeof documents]);
  // A text that is there wins over a failure. An empty one counts as none, and without a failure
  // nothing is drawn.
  if (text) return <Document text={text} />;
  return failure && <StatusNotice message={`${title}没能读取：${failure}`} onRetry={reload} />;
}

/** With its chapters beside it where there is room. */
function Document({ text }: { text: string }) {
  // Shared by the contents and the scroll region, so that both speak of the same element.
  const scroller = useRef<HTMLDivElement>(null);
  const [isTocOpen, setIsTocOpen] = useAtom(documentTocOpenAtom);
  // The contents need the switch and the room: in a narrow container neither they nor the button
  // show, while the switch keeps its value.
  return (
    <div className="@container relative flex h-full" data-riziro-navigation-region="conversation">
      {isTocOpen ? (
        <div className="hidden w-52 shrink-0 pl-2 @3xl:block">
          <DocumentToc
            containerRef={scroller}
            contentKey={text.slice(0, 100)}
            enabled={isTocOpen}
            onOpenChange={setIsTocOpen}
          />
        </div>
      ) : (
        <span className="absolute top-2 left-2 hidden @3xl:block">
          <IconButton size="small" label="显示目录" icon={<List />} onClick={() => setIsTocOpen(true)} />
        </span>
      )}
      <ScrollRegion ref={scroller} className="min-w-0 flex-1 scroll-pt-2">
        <article className="tutorial-doc mx-auto max-w-3xl px-6 py-8">
          <IsFileContext value>
            <MessageMarkdown>{text}</MessageMarkdown>
          </IsFileContext>
        </article>
      </ScrollRegion>
    </div>
  );
}
