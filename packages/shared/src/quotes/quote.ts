/*
 * Writes a quote as the tagged block that travels in a message, and gives quotes the labels people
 * see. The block is also the measure of sameness: two quotes are equal when they are written
 * equally. Its format must stay in step with the parser of these blocks, which unescapes
 * attributes but not bodies.
 */
import type { ParsedQuote } from "./quoted-blocks";

/** A passage that a person points at. */
export type Quote = Omit<ParsedQuote, "filename" | "path" | "text"> & { text: string; path?: string };

const escapes: Readonly<Record<string, string>> = { '"': "&quot;", "<": "&lt;", ">": "&gt;", "&": "&amp;" };

export function buildQuotedContextBlock(quote: Quote): string {
  const { ref, sourceType, path = "", visualization } = quote;
  const [tag, attributes] =
    sourceType === "file"
      ? ["quoted_file", { ref, path, start_line: quote.startLine, end_line: quote.endLine }]
      : [
          "quoted_context",
          {
            ref,
            source: sourceType,
            label: quote.label ?? path,
            ...(visualization && {
              visualization_id: visualization.id,
              revision: visualization.revision,
              object_id: visualization.objectId,
            }),
            message_id: quote.messageId,
            role: quote.messageRole,
          },
        ];
  // An undefined value drops its attribute, which is how a quote without a number is written. A
  // path a"b becomes path="a&quot;b".
  const written = Object.entries(attributes).map(([name, value]) =>
    value === undefined ? "" : ` ${name}="${String(value).replace(/["<>&]/g, (sign) => escapes[sign]!)}"`,
  );
  // A passage that speaks of such blocks must neither end its own nor pass for another.
  const text = quote.text
    .replace(/\r\n?/g, "\n")
    .replace(/<(?=\/?(quoted_|attached_files|referenced_sessions))/g, "&lt;");
  // A body that already says "&lt;" passes through unchanged, so a block that is parsed and
  // written again stays the same.
  return `<${tag}${written.join("")}>\n${text}\n</${tag}>`;
}

const speakers = { assistant: "Agent 回复", user: "你的消息", system: "系统消息" };

export function quoteSourceLabel(quote: Omit<Quote, "text">): string {
  const { path = "", label, messageRole, startLine, endLine } = quote;
  switch (quote.sourceType) {
    case "agent-history":
      return messageRole ? speakers[messageRole] : "Agent 历史";
    case "scratch-pad":
      return "草稿纸";
    case "visualization":
      return label ?? "可视化";
    case "agent-interruption":
      return label ?? "中断说明";
    case "file":
      return startLine === undefined ? path : `${path} · ${startLine}${endLine === undefined ? "" : `–${endLine}`} 行`;
  }
}

/** A passage as the composer takes it. Its first line keeps its indentation. */
export const quoteFrom = (source: Omit<Quote, "text">, text: string): Quote => ({
  ...source,
  text: text.trimEnd().replace(/^\s*\n/, ""),
  label: quoteSourceLabel(source),
});

/** Its first words, by which two passages of one source are told apart. */
export function quoteShortLabel({ text = "" }: { text?: string }): string {
  // Spreading splits by code points, so the cut below does not halve a surrogate pair.
  const signs = [
    ...text
      .slice(0, 200)
      .replace(/^ *(?:```.*|(?:#+|[-*+>]) )|\*\*|~~|`/gm, "")
      .replace(/\s+/g, " ")
      .trim(),
  ];
  // Fifteen signs give fourteen and "…"; exactly fourteen stay whole.
  return signs.slice(0, 14).join("") + (signs.length > 14 ? "…" : "");
}

/**
 * The number is left out, since it tells only the place in a message.
 */
export const isSamePassage = (a: Quote, b: Quote) =>
  buildQuotedContextBlock({ ...a, ref: undefined }) === buildQuotedContextBlock({ ...b, ref: undefined });
