import { useRef } from "react";
import { MessageMarkdown } from "../../../timeline/markdown/message-markdown";
import { ScrollRegion } from "../../../ui/scroll-region";
import tutorial from "./tutorial.md?raw";

const chapters = [...tutorial.matchAll(/^## (.+)$/gm)].map(([, title]) => title!);

/** How to work with Riziro, with its chapters beside it where there is room. */
export function TutorialView() {
  const article = useRef<HTMLElement>(null);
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
          <MessageMarkdown>{tutorial}</MessageMarkdown>
        </article>
      </ScrollRegion>
    </div>
  );
}
