/*
 * Sets up react-markdown for one piece of text and decides which component draws each element.
 * Mentions are taken out of the text first, then the remark plugins work on the parsed tree in the
 * order they are listed, and the components draw the result. Contexts from the surrounding tree
 * switch plugins on: file links need a session, wiki links a navigation context. Fenced code goes
 * through CodeElement to FencedCode, which picks a diagram or a code block.
 */
import { createContext, isValidElement, use, type ComponentProps, type ReactNode } from "react";
import Markdown, { defaultUrlTransform, type Components, type ExtraProps, type Options } from "react-markdown";
import { PictureSessionContext } from "../../attachments";
import { markdownSyntax } from "../../lib/markdown/syntax";
import { CodeBlock } from "../code/code-block";
import { DiagramBlock } from "../diagrams/diagram-block";
import { fileAtAddress } from "../files/file-names";
import { sourceLines } from "./block-copy/copied-blocks";
import { fileLinks, LinkedWords } from "./file-links";
import { IsFileContext } from "./is-file";
import { InlineCode } from "./inline-code";
import { MarkdownLink } from "./markdown-link";
import { isInlinePicture, MarkdownPicture } from "./markdown-picture";
import { holdMentions, MentionChip } from "./mention-chips";
import { typedMarks } from "./typed-marks";
import { WikiLink, wikiLinks, WikilinkNavigationContext } from "./wiki-links";
import { writtenFormulas } from "./written-formulas";
import { writtenText, type WrittenTextOptions } from "./written-text";
import "./reading.css";

type Plugins = NonNullable<Options["remarkPlugins"]>;

/** In a message these stand below the heading that says who speaks. */
const headings = Object.fromEntries(
  (["h1", "h2", "h3", "h4", "h5", "h6"] as const).map((Heading, index) => [
    Heading,
    ({ node: _, ...heading }: ComponentProps<"h1"> & ExtraProps) => <Heading {...heading} aria-level={index + 3} />,
  ]),
);

/**
 * Some names here are not from Markdown itself: "data" is the element that the mention plugin puts
 * in the tree, with the mention as JSON in its value.
 */
export const readingComponents: Components = {
  ...headings,
  a: ({ href, children }) => <MarkdownLink href={href}>{children}</MarkdownLink>,
  cite: WikiLink,
  data: MentionChip,
  samp: LinkedWords,
  code: ({ children }) => <InlineCode>{children}</InlineCode>,
  pre: ({ children }) => <CodeElement>{children}</CodeElement>,
  img: ({ src, alt }) => <MarkdownPicture address={typeof src === "string" ? src : ""} name={alt || "图片"} />,
  table: ({ children }) => <Table>{children}</Table>,
};

/**
 * Addresses of files, and inline pictures as a source, pass unchanged because react-markdown's
 * default would empty those with a scheme it does not know, such as "data:". An inline picture as
 * the target of a link gets no such exception.
 */
const allowedAddress = (address: string, attribute: string) =>
  (attribute === "src" && isInlinePicture(address)) || fileAtAddress(address) ? address : defaultUrlTransform(address);

export interface MarkdownRendererProps extends Pick<WrittenTextOptions, "ownLines"> {
  children: string;
  markdownPlugins?: Plugins;
  elementPlugins?: Options["rehypePlugins"];
  components?: Components;
}

/** Draws Markdown. HTML in it is text like any other. */
export function MarkdownRenderer({
  children,
  ownLines,
  markdownPlugins = [],
  elementPlugins,
  components,
}: MarkdownRendererProps) {
  // The source now holds signs in place of mentions, so the plugins returned with it must be
  // passed on too, or the signs would be drawn.
  const { source, plugins } = holdMentions(children);
  const textPlugin: Plugins[number] = [writtenText, { isFile: use(IsFileContext), ownLines }];
  const linkPlugins = use(WikilinkNavigationContext) ? [wikiLinks] : [];
  // Listed after the mention plugin, so that it meets text and addresses in which the signs have
  // been resolved.
  const filePlugins = use(PictureSessionContext) ? [fileLinks] : [];
  const typedPlugins = use(IsTypedContext) ? [typedMarks] : [];
  // A caller that passes elementPlugins, even an empty list, does without writtenFormulas.
  const formulaPlugins = elementPlugins ? [] : [writtenFormulas];
  return (
    <Markdown
      remarkPlugins={[
        ...markdownSyntax,
        textPlugin,
        sourceLines,
        ...formulaPlugins,
        ...typedPlugins,
        ...linkPlugins,
        ...markdownPlugins,
        ...plugins,
        ...filePlugins,
      ]}
      urlTransform={allowedAddress}
      rehypePlugins={elementPlugins}
      components={components ?? readingComponents}
    >
      {source}
    </Markdown>
  );
}

export function Table({ children }: { children: ReactNode }) {
  return (
    <div className="riziro-table">
      <table>{children}</table>
    </div>
  );
}

/** True around what a person has typed. */
export const IsTypedContext = createContext(false);

/** True inside the block that is still being written. */
export const IsGrowingContext = createContext(false);

/** Half a diagram cannot be drawn, so it is code until it is whole. */
export function FencedCode({ language, code, isWhole }: { language: string; code: string; isWhole: boolean }) {
  // While isWhole is false a diagram falls through to the code block below.
  if (isWhole && language.toLowerCase() === "mermaid") return <DiagramBlock source={code} />;
  return <CodeBlock language={language} code={code} />;
}

/** Code inside a list or quotation; other code never comes through the parser. */
function CodeElement({ children }: { children: ReactNode }) {
  const isGrowing = use(IsGrowingContext);
  if (!isValidElement<ComponentProps<"code">>(children)) return <pre>{children}</pre>;
  // The child is the element for "code" before it is rendered, so its props still hold the class
  // name and the bare text. InlineCode is therefore not run for a block.
  const { className = "", children: code } = children.props;
  const language = /language-(\S+)/.exec(className)?.[1] ?? "";
  // The parser ends a block's text with a line break that is not part of the code; only that one
  // is cut.
  return <FencedCode language={language} code={String(code ?? "").replace(/\n$/, "")} isWhole={!isGrowing} />;
}
