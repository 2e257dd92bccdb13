/*
 * Reads the tutorial from the host and draws it as Markdown beside a list of its chapters. The
 * list comes from the raw text, while a click looks for the heading in the drawn article, so the
 * two meet only by their wording.
 */
import { useRef } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import { MessageMarkdown } from "../../../timeline/markdown/message-markdown";
import { ScrollRegion } from "../../../ui/scroll-region";
import { StatusNotice } from "../../../ui/status-notice";

/** How to work with Riziro, with its chapters beside it where there is room. */
export function TutorialView() {
  // Until the text or a failure is there, nothing is drawn. The reader is passed as it is, so it
  // stays the same function from one drawing to the next.
  const { value: tutorial, failure, reload } = useHostData("使用教程", desktopAPI.getTutorialContent);
  if (tutorial) return <Tutorial text={tutorial} />;
  return failure && <StatusNotice message={`使用教程没能读取：${failure}`} onRetry={reload} />;
}

function Tutorial({ text }: { text: string }) {
  // Takes second-level headings only: "## Start" gives "Start", while "### Start" has no space
  // after the second sign and is left out.
  const chapters = [...text.matchAll(/^## (.+)$/gm)].map(([, title]) => title!);
  const article = useRef<HTMLElement>(null);
  // The whole text of a heading must equal the title. Of several equal ones the first is taken,
  // and without a match the click does nothing.
  const goTo = (title: string) =>
    [...article.current!.querySelectorAll("h1, h2, h3")]
      .find(({ textContent }) => textContent === title)
      ?.scrollIntoView();
  return (
    <div className="@container flex h-full" data-riziro-navigation-region="conversation">
      <nav aria-label="目录" className="hidden w-44 shrink-0 flex-col gap-px p-3 pt-8 @3xl:flex">
        {chapters.map((title) => (
          <button
            key={title}
            type="button"
            onClick={() => goTo(title)}
            className="h-8 truncate rounded-md px-2.5 text-left text-control text-muted-foreground transition-colors hover:bg-hover hover:text-foreground"
          >
            {title}
          </button>
        ))}
      </nav>
      <ScrollRegion className="min-w-0 flex-1 scroll-pt-2">
        <article ref={article} className="tutorial-doc mx-auto max-w-3xl px-6 py-8">
          <MessageMarkdown>{text}</MessageMarkdown>
        </article>
      </ScrollRegion>
    </div>
  );
}
