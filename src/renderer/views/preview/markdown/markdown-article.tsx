/*
 * Draws a Markdown file's frontmatter as preformatted text above its rendered body.
 */
import { splitFrontmatter } from "@riziro/shared/skills";
import { IsFileContext } from "../../../timeline/markdown/is-file";
import { MessageMarkdown } from "../../../timeline/markdown/message-markdown";

/** A Markdown file as a page of text. */
export function MarkdownArticle({ text }: { text: string }) {
  // Split off first, since Markdown would take the `---` lines for rules or headings. ReadDocument
  // relies on the same split to count the lines above the body.
  const { frontmatter, body } = splitFrontmatter(text);
  return (
    <article className="mx-auto max-w-3xl px-6 py-6">
      {frontmatter && (
        <pre className="mb-4 rounded-md bg-muted px-3 py-2 font-mono text-caption wrap-anywhere whitespace-pre-wrap text-muted-foreground select-text">
          {frontmatter}
        </pre>
      )}
      <IsFileContext value>
        <MessageMarkdown>{body}</MessageMarkdown>
      </IsFileContext>
    </article>
  );
}
