import { isValidElement, memo, type ComponentProps, type ReactNode } from "react";
import Markdown, { defaultUrlTransform, type Components, type Options } from "react-markdown";
import remarkCjkFriendly from "remark-cjk-friendly";
import remarkGfm from "remark-gfm";
import { CodeBlock } from "../code/code-block";
import { MarkdownLink } from "./markdown-link";
import "./reading.css";

type Plugins = NonNullable<Options["remarkPlugins"]>;

const textPlugins: Plugins = [[remarkGfm, { singleTilde: false }], remarkCjkFriendly];

const components: Components = {
  a: ({ href, children }) => <MarkdownLink href={href}>{children}</MarkdownLink>,
  pre: ({ children }) => <CodeElement>{children}</CodeElement>,
  // A picture from elsewhere is never fetched; its address is there to be opened.
  img: ({ src, alt }) => <MarkdownLink href={typeof src === "string" ? src : undefined}>{alt || "图片"}</MarkdownLink>,
  table: ({ children }) => (
    <div className="riziro-table overflow-x-auto">
      <table>{children}</table>
    </div>
  ),
};

interface MarkdownRendererProps {
  children: string;
  markdownPlugins?: Plugins;
  elementPlugins?: Options["rehypePlugins"];
}

/** Draws Markdown. HTML in it is text like any other. */
export const MarkdownRenderer = memo(function MarkdownRenderer({
  children,
  markdownPlugins,
  elementPlugins,
}: MarkdownRendererProps) {
  return (
    <Markdown
      remarkPlugins={markdownPlugins ? [...textPlugins, ...markdownPlugins] : textPlugins}
      rehypePlugins={elementPlugins}
      urlTransform={defaultUrlTransform}
      components={components}
    >
      {children}
    </Markdown>
  );
});

/** Code inside a list or quotation; other code never comes through the parser. */
function CodeElement({ children }: { children: ReactNode }) {
  if (!isValidElement<ComponentProps<"code">>(children)) return <pre>{children}</pre>;
  const { className = "", children: code } = children.props;
  return (
    <CodeBlock language={/language-(\S+)/.exec(className)?.[1] ?? ""} code={String(code ?? "").replace(/\n$/, "")} />
  );
}
