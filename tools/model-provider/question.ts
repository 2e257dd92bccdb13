/** What a request asks, read from the form that its protocol has. */
export interface Question {
  /** The last words of the user, with everything that was put into them. */
  text: string;
  /** The model has called tools and is given their results. */
  hasToolResults: boolean;
  toolNames: string[];
}

interface Body {
  messages?: Entry[];
  input?: Entry[] | string;
  contents?: Entry[];
  tools?: { name?: string; function?: { name: string }; functionDeclarations?: { name: string }[] }[];
}

interface Entry {
  role?: string;
  type?: string;
  content?: string | Part[];
  parts?: Part[];
}

interface Part {
  type?: string;
  text?: string;
  functionResponse?: object;
}

export function readQuestion(body: unknown): Question {
  const { messages, input, contents, tools = [] } = (body ?? {}) as Body;
  const entries =
    messages ?? (typeof input === "string" ? [{ role: "user", content: input }] : input) ?? contents ?? [];
  const asked = entries.filter((entry) => entry.role === "user" && !isResult(entry)).at(-1);
  return {
    text: partsOf(asked)
      .map(({ text = "" }) => text)
      .join(""),
    hasToolResults: entries.length > 0 && isResult(entries.at(-1)!),
    toolNames: tools.flatMap(({ name, function: named, functionDeclarations = [] }) =>
      [name, named?.name, ...functionDeclarations.map((declared) => declared.name)].filter((one) => one !== undefined),
    ),
  };
}

function isResult(entry: Entry): boolean {
  const isResultPart = ({ type, functionResponse }: Part) => type === "tool_result" || functionResponse !== undefined;
  return entry.role === "tool" || entry.type === "function_call_output" || partsOf(entry).some(isResultPart);
}

function partsOf(entry: Entry | undefined): Part[] {
  const content = entry?.parts ?? entry?.content ?? [];
  return typeof content === "string" ? [{ type: "text", text: content }] : content;
}
