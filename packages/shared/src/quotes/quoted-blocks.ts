/**
 * Reads quoted passages back out of a message. One scan finds an opening tag, looks for its
 * closing tag, and gathers what lies between the blocks as the remaining text. Attributes become a
 * map from which a file or context quote is built, and values that do not fit turn into undefined
 * or a default. The scan keeps its place in the expression's lastIndex, so the steps of the loop
 * depend on their order.
 */
const sourceTypes = ["file", "agent-history", "scratch-pad", "visualization", "agent-interruption"] as const;
const roles = ["user", "assistant", "system"] as const;

/** A passage that travels inside a user's message, as a `quoted_file` or `quoted_context` block. */
export interface ParsedQuote {
  /** Of a quote that is not from a file, its label; so is `filename`. */
  path: string;
  filename: string;
  sourceType: (typeof sourceTypes)[number];
  label?: string;
  /** The number by which the message refers to it. */
  ref?: number;
  startLine?: number;
  endLine?: number;
  text?: string;
  messageId?: string;
  messageRole?: (typeof roles)[number];
  /** What the person has pointed at in a visualization. */
  visualization?: VisualizationPlace;
}

interface VisualizationPlace {
  id: string;
  revision: string;
  objectId: string;
}

type Attributes = ReadonlyMap<string, string>;

/** Takes the quoted passages out of a message: those of files first. A block that is never closed stays text. */
export function parseQuotedFileBlocks(message: string): { quotes: ParsedQuote[]; text: string } {
  const source = message.replaceAll("\r\n", "\n");
  const opening = /<(quoted_file|quoted_context)((?:\s+\w+="[^"<]*")*)\s*>/g;
  const files: ParsedQuote[] = [];
  const contexts: ParsedQuote[] = [];
  // Once a closing tag is not found, none can follow further on either; remembering this spares a
  // search to the end for each later opening.
  const unclosed = new Set<string>();
  let text = "";
  let position = 0;

  for (let match = opening.exec(source); match; match = opening.exec(source)) {
    const closing = `</${match[1]}>`;
    const end = unclosed.has(closing) ? -1 : source.indexOf(closing, opening.lastIndex);
    if (end === -1) {
      unclosed.add(closing);
      continue;
    }
    const attributes = readAttributes(match[2]!);
    // Only one line break goes at each end, so blank lines of the passage itself survive. An empty
    // body becomes undefined.
    const body = source.slice(opening.lastIndex, end).replace(/^\n|\n$/g, "") || undefined;
    if (match[1] === "quoted_context") contexts.push(contextQuote(attributes, body));
    else if (attributes.has("path")) files.push(fileQuote(attributes, body));
    // This also runs for a file block without a path, which thus leaves the text without becoming
    // a quote.
    text += source.slice(position, match.index);
    // Moving lastIndex behind the closing tag keeps tags inside a body from being read as blocks.
    position = opening.lastIndex = end + closing.length;
  }
  return { quotes: [...files, ...contexts], text: (text + source.slice(position)).trim() };
}

function fileQuote(attributes: Attributes, text: string | undefined): ParsedQuote {
  // The caller has checked that a path is there. For "a/b/" the filename is "b", as empty parts
  // are skipped.
  const path = attributes.get("path")!;
  return {
    path,
    filename: path.split(/[\\/]/).findLast(Boolean) ?? path,
    sourceType: "file",
    ref: wholeNumber(attributes.get("ref")),
    startLine: wholeNumber(attributes.get("start_line")),
    endLine: wholeNumber(attributes.get("end_line")),
    text,
  };
}

function contextQuote(attributes: Attributes, text: string | undefined): ParsedQuote {
  const label = attributes.get("label") ?? "Agent 历史";
  return {
    path: label,
    filename: label,
    sourceType: sourceTypes.find((type) => type === attributes.get("source")) ?? "agent-history",
    label,
    ref: wholeNumber(attributes.get("ref")),
    text,
    messageId: attributes.get("message_id") || undefined,
    messageRole: roles.find((role) => role === attributes.get("role")),
    ...placeIn(attributes),
  };
}

function placeIn(attributes: Attributes): Pick<ParsedQuote, "visualization"> {
  // A place counts only with all three values; a partial one is dropped.
  const [id, revision, objectId] = ["visualization_id", "revision", "object_id"].map((name) => attributes.get(name));
  return id && revision && objectId ? { visualization: { id, revision, objectId } } : {};
}

const entities: Readonly<Record<string, string>> = { "&quot;": '"', "&lt;": "<", "&gt;": ">", "&amp;": "&" };

function readAttributes(written: string): Attributes {
  // A single pass, so "&amp;lt;" gives "&lt;"; unknown entities stay as written.
  const unescape = (value: string) => value.replace(/&\w+;/g, (entity) => entities[entity] ?? entity);
  return new Map([...written.matchAll(/(\w+)="([^"]*)"/g)].map(([, name, value]) => [name!, unescape(value!)]));
}

/**
 * "12" gives 12, while "", "-1" and "1.5" give undefined.
 */
const wholeNumber = (written = "") => (/^\d+$/.test(written) ? Number(written) : undefined);
