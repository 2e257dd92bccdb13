/** What a request asks, read from the form that its protocol has. */
export interface Question {
  /** The last words of the user, with everything that was put into them except the time of a question in Chat. */
  text: string;
  /** The model has called tools and is given their results. */
  hasToolResults: boolean;
  toolNames: string[];
  /** An agent's library is compacting its context. */
  wantsSummary: boolean;
  /** What the tools have answered since the user last spoke, oldest first. Its length tells how far a turn has come. */
  results: string[];
  /** What the tools have answered in the whole conversation. */
  allResults: string[];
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
  output?: unknown;
  /** A ChatGPT subscription is offered its tools in an entry of the conversation. */
  tools?: Body["tools"];
}

interface Part {
  type?: string;
  text?: string;
  content?: unknown;
  functionResponse?: object;
}

const SUMMARY_REQUEST = /^<conversation>|^# Conversation\n|create a detailed summary/;

export function readQuestion(body: unknown): Question {
  const { messages, input, contents, tools = [] } = (body ?? {}) as Body;
  const all = messages ?? (typeof input === "string" ? [{ role: "user", content: input }] : input) ?? contents ?? [];
  // An agent's library puts reminders of its own between the turns.
  const entries = all.filter((entry) => entry.role !== "system");
  const asked = entries.filter((entry) => entry.role === "user" && !isResult(entry)).at(-1);
  return {
    text: partsOf(asked)
      .map(({ text = "" }) => text)
      .join("")
      .replace(/^<asked-at>.*\n/, ""),
    wantsSummary: partsOf(entries.at(-1)).some(({ text = "" }) => SUMMARY_REQUEST.test(text)),
    hasToolResults: entries.length > 0 && isResult(entries.at(-1)!),
    results: entries.slice(asked ? entries.indexOf(asked) + 1 : 0).flatMap(resultsOf),
    allResults: entries.flatMap(resultsOf),
    toolNames: [...tools, ...all.flatMap((entry) => entry.tools ?? [])].flatMap(
      ({ name, function: named, functionDeclarations = [] }) =>
        [name, named?.name, ...functionDeclarations.map((declared) => declared.name)].filter(
          (one) => one !== undefined,
        ),
    ),
  };
}

const isResult = (entry: Entry) => resultsOf(entry).length > 0;

function resultsOf(entry: Entry): string[] {
  const asText = (value: unknown) => (typeof value === "string" ? value : JSON.stringify(value ?? ""));
  if (entry.role === "tool" || entry.type === "function_call_output") return [asText(entry.content ?? entry.output)];
  return partsOf(entry)
    .filter(({ type, functionResponse }) => type === "tool_result" || functionResponse !== undefined)
    .map(({ content, functionResponse }) => asText(content ?? functionResponse));
}

function partsOf(entry: Entry | undefined): Part[] {
  const content = entry?.parts ?? entry?.content ?? [];
  return typeof content === "string" ? [{ type: "text", text: content }] : content;
}
