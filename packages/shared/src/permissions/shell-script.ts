/** A command line as the pipelines that it may run, with its loops unrolled and its variables filled in. */
import { expandWord, type Argument } from "./shell-expansion";
import { literalText, readShellTokens, type ShellToken, type WordPart } from "./shell-words";

export interface SimpleCommand {
  /** The program comes first. */
  words: Argument[];
  /** The files behind "<". */
  inputs: Argument[];
  /** The files behind ">". */
  outputs: Argument[];
  /** The command gets text that stands in the line. */
  hasDocument: boolean;
  /** Variables that are set for it alone, as "NAME=value". */
  settings: string[];
}

interface ShellScript {
  /** In the order in which they stand; any of them may be skipped when the line runs. */
  pipelines: SimpleCommand[][];
  /** Patterns that a loop runs over. A name with a blank in it would fall apart into several words. */
  loopPatterns: Argument[];
  /** Something of it goes on while the rest runs. */
  hasBackground: boolean;
}

/** What stands between two separators. */
interface Statement {
  before: string;
  after: string;
  tokens: ShellToken[];
  depth: number;
}

const MAX_LINE_LENGTH = 20_000;
const MAX_PIPELINES = 400;
const separators = new Set([";", "\n", "&&", "||", "&", "(", ")"]);
/** Names that mean nothing to a shell or to a program. */
const ownVariable = /^(?!.*(path|proxy|config)|argv$|options$)([a-z][a-z0-9_]*|[A-Z]{1,2}|FILE|DIR|ROOT)$/;

/** With these a command is only run or not, which holds for any of a line. */
const branches = /^(if|then|elif|else|!)$/;
/** What follows them is no program's name. Some mean something to zsh alone. */
const keywords =
  /^(-.*|!|if|then|elif|else|fi|for|foreach|select|while|until|repeat|do|done|case|esac|function|coproc|noglob|nocorrect|end|\[\[)$/;

/** Undefined unless it is understood to its last character. */
export function readShellScript(line: string): ShellScript | undefined {
  const tokens = line.length <= MAX_LINE_LENGTH ? readShellTokens(line) : undefined;
  const statements = tokens && splitStatements(tokens);
  if (!statements?.length) return undefined;

  const hasBackground = tokens!.some((token) => "operator" in token && token.operator === "&");
  const hasBranches = statements.some((statement) => keywordAt(statement, 0) === "if");
  const script: ShellScript = { pipelines: [], loopPatterns: [], hasBackground };
  const variables = new Map<string, Argument>();

  function addPipeline(of: ShellToken[], isInLoop: boolean): boolean {
    const tokens = withoutBranches(of);
    if (tokens.length === 0) return of.length > 0;
    const pipeline = readPipeline(tokens, variables);
    // How often a loop over a pattern changes the folder cannot be told.
    if (!pipeline || (isInLoop && pipeline.some(({ words }) => words[0]?.text === "cd"))) return false;
    return script.pipelines.push(pipeline) <= MAX_PIPELINES;
  }

  function addLoop(head: Statement, body: Statement[], end: Statement): boolean {
    const name = keywordAt(head, 1) ?? "";
    const list = readPipeline(head.tokens.slice(3), variables);
    const values = list?.length === 1 ? list[0]!.words : undefined;
    if (!ownVariable.test(name) || keywordAt(head, 2) !== "in" || !values?.every(isPlainValue)) return false;
    if (!body[0] || keywordAt(body[0], 0) !== "do") return false;
    script.loopPatterns.push(...values.filter(({ isPattern }) => isPattern));
    const commands = body.map(({ tokens }, index) => tokens.slice(index === 0 ? 1 : 0)).filter(({ length }) => length);
    const isRead = values.every((value) => {
      variables.set(name, value);
      return commands.every((command) => addPipeline(command, true));
    });
    variables.delete(name);
    // What follows "done" takes the loop's output as it would take that of any command.
    return isRead && addPipeline([nothing, ...end.tokens.slice(1)], false);
  }

  function assign({ before, after, tokens: [token], depth }: Statement, name: string): boolean {
    // Only an assignment that is sure to happen, and in this very shell, tells the value.
    const isCertain = !hasBranches && depth === 0 && [";", "\n"].includes(before) && ![")", "&"].includes(after);
    const values = token && "word" in token ? expandWord(token.word.slice(name.length + 1), variables) : undefined;
    const [value] = values?.length === 1 ? values : [];
    if (!isCertain || !ownVariable.test(name) || !value || !isPlainValue(value) || value.isPattern) return false;
    variables.set(name, value);
    return true;
  }

  for (let index = 0; index < statements.length; index++) {
    const statement = statements[index]!;
    const name = assignedName(statement);
    if (keywordAt(statement, 0) === "for") {
      const end = statements.findIndex((other, at) => at > index && keywordAt(other, 0) === "done");
      if (end === -1 || !addLoop(statement, statements.slice(index + 1, end), statements[end]!)) return undefined;
      index = end;
    } else if (!(name ? assign(statement, name) : addPipeline(statement.tokens, false))) return undefined;
  }
  return script;
}

function splitStatements(tokens: readonly ShellToken[]): Statement[] | undefined {
  const statements: Statement[] = [];
  let current: Statement = { before: ";", after: ";", tokens: [], depth: 0 };
  for (const token of [...tokens, { operator: ";" }]) {
    const last = current.tokens.at(-1);
    if (!("operator" in token) || !separators.has(token.operator)) {
      // What follows a bracket takes its output as it would take that of any command.
      if (current.before === ")" && !last) {
        if (!("operator" in token)) return undefined;
        current.tokens.push(nothing);
      }
      current.tokens.push(token);
      continue;
    }
    const { operator } = token;
    const goesOn = last ? "operator" in last && last.operator === "|" : ["&&", "||"].includes(current.before);
    if (operator === "\n" && goesOn) continue;
    if (operator === "(" && last) return undefined;
    if (last) statements.push({ ...current, after: operator });
    const depth = current.depth + (operator === "(" ? 1 : operator === ")" ? -1 : 0);
    // Two brackets can be arithmetic, which sets variables.
    if (depth < 0 || depth > 1) return undefined;
    current = { before: operator, after: ";", tokens: [], depth };
  }
  return current.depth === 0 ? statements : undefined;
}

/** Stands for a command that does nothing, where only its output matters. */
const nothing: ShellToken = { word: [..."true"].map((character) => ({ character, isQuoted: false })) };

function withoutBranches(tokens: readonly ShellToken[]): readonly ShellToken[] {
  const start = tokens.findIndex((token) => !("word" in token && branches.test(bareText(token.word) ?? "")));
  const rest = start === -1 ? [] : tokens.slice(start);
  const [first] = rest;
  return first && "word" in first && bareText(first.word) === "fi" ? [nothing, ...rest.slice(1)] : rest;
}

function readPipeline(tokens: readonly ShellToken[], variables: Map<string, Argument>): SimpleCommand[] | undefined {
  const emptyCommand = (): SimpleCommand => ({
    words: [],
    inputs: [],
    outputs: [],
    hasDocument: false,
    settings: [],
  });
  const pipeline = [emptyCommand()];
  let redirection: string | undefined;
  for (const token of tokens) {
    const command = pipeline.at(-1)!;
    const { words, inputs, outputs, settings } = command;
    if (!("word" in token)) {
      if (redirection) return undefined;
      if ("document" in token) command.hasDocument = true;
      else if (token.operator === "|") pipeline.push(emptyCommand());
      else if (!/>&[12]$/.test(token.operator)) redirection = token.operator;
      continue;
    }
    const expanded = expandWord(token.word, variables);
    if (!expanded || (words.length === 0 && !redirection && keywords.test(literalText(token.word) ?? "")))
      return undefined;
    if (redirection === "<") inputs.push(...expanded);
    else if (redirection) {
      if (literalText(token.word) !== "/dev/null") outputs.push(...expanded);
    } else if (words.length === 0 && isSetting(token.word)) {
      if (expanded.some(({ isUnknown, isPattern }) => isUnknown || isPattern)) return undefined;
      settings.push(...expanded.map(({ text }) => text));
    } else words.push(...expanded);
    redirection = undefined;
  }
  return redirection || pipeline.some(({ words }) => words.length === 0) ? undefined : pipeline;
}

const isSetting = (word: readonly WordPart[]) => {
  const end = word.findIndex((part) => "character" in part && part.character === "=");
  return end > 0 && /^[A-Za-z_]\w*$/.test(bareText(word.slice(0, end)) ?? "");
};

const bareText = (word: readonly WordPart[]) => (word.some(({ isQuoted }) => isQuoted) ? undefined : literalText(word));

function keywordAt({ tokens }: Statement, index: number): string | undefined {
  const token = tokens[index];
  return token && "word" in token ? bareText(token.word) : undefined;
}

function assignedName({ tokens: [token, second] }: Statement): string | undefined {
  if (!token || second || !("word" in token)) return undefined;
  const end = token.word.findIndex((part) => "character" in part && part.character === "=");
  return end > 0 ? bareText(token.word.slice(0, end)) : undefined;
}

/** Such a word stays one word, and the same word, with and without quotes. */
function isPlainValue({ text, isPattern, isUnknown }: Argument): boolean {
  return !isUnknown && /^[^\s\\()]+$/.test(text) && !text.includes(":~") && (isPattern || !/[*?[]/.test(text));
}
