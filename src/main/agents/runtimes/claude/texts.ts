/** The library knows pictures and UTF-8. Old Chinese texts and documents become legible here. */
import type { HookCallback } from "@anthropic-ai/claude-agent-sdk/core";
import type { FileReadOutput, GrepInput, GrepOutput } from "@anthropic-ai/claude-agent-sdk/sdk-tools";
import { defineAgentTool, textOutcome, type AgentQueryRequest, type AgentTool } from "@riziro/agent-core/contract";
import type { Shell } from "@riziro/agent-core/shell";
import {
  createSearch,
  DOCUMENT_NOTE,
  editTextFile,
  encodingNote,
  encodingOfFile,
  extractWords,
  IN_GBK,
  inOtherFiles,
  hasCodedWords,
  LEGIBLE_DOCUMENTS,
  mayStandInGbk,
  readLines,
  type ExtractText,
} from "@riziro/agent-core/texts";
import { bullets, paragraphs } from "@riziro/agent-core/markup";
import { describeProvider } from "@riziro/shared/providers";
import * as z from "zod";
import { MOST_READ_CHARACTERS } from "./bash-tool";

/**
 * The constant's name becomes the field name in both schemas below. `PATH_FIELDS` in tools.ts
 * looks for `file_path` under Read and Edit, so renaming it here would leave these paths
 * unresolved.
 */
const file_path = z.string().describe("The absolute path to the file");

/** Both tools are what the library's own would be if they knew such files, and so the host takes them for these. */
export const createTextTools = (
  extractText: ExtractText,
  onEdited: (toolUseId: string, change: object) => void,
): AgentTool[] => [
  defineAgentTool({
    server: "texts",
    name: "ReadDocument",
    knownAs: "Read",
    leaves: "nothing",
    description:
      `Reads the words of ${LEGIBLE_DOCUMENTS}, in their old formats too. Use it where Read refuses such a file or ` +
      "would only show its pages.",
    input: () => z.object({ file_path, offset: z.number().optional().describe("The line to start reading from") }),
    runsBesideOthers: true,
    // The whole text is extracted on each call and then cut to a page, so reading on from a later
    // offset extracts it again.
    run: async (input) => textOutcome(pageOf(await extractWords(extractText, input.file_path), input.offset)),
  }),
  defineAgentTool({
    server: "texts",
    name: "EditEncoded",
    knownAs: "Edit",
    leaves: "nothing",
    description:
      "Replaces an exact string in a text file that is not UTF-8, such as GBK, and keeps its encoding. Edit and Write " +
      "refuse such files. old_string must occur once.",
    input: () => z.object({ file_path, old_string: z.string(), new_string: z.string() }),
    async run({ file_path: path, old_string: oldText, new_string: newText }, { toolUseId, signal }) {
      // Reports the change under the call's id. An edit that throws skips both this and the
      // success text.
      onEdited(toolUseId, await editTextFile(path, [{ oldText, newText }], signal));
      return textOutcome(`The file ${path} has been updated.`);
    },
  }),
];

/**
 * Asks by the host's names, since the two tools above are known as Read and Edit there. The
 * heading needs either of them, each bullet its own.
 */
export const textGuidance = (offers: (toolName: string) => boolean): string =>
  paragraphs(
    (offers("Read") || offers("Edit")) && "## 文档和其他编码的文本",
    bullets(
      offers("Read") &&
        "Word、Excel、PowerPoint、WPS、OFD 文件、邮件、电子书和较长的 PDF，用 `mcp__texts__ReadDocument` 读取其中的文字；`Read` 会拒绝它们。",
      offers("Edit") &&
        "GBK 等编码的文本可以照常读取和搜索，修改用 `mcp__texts__EditEncoded`，它保持原来的编码。不要为了修改把文件转成 UTF-8，也不要删掉重写。",
    ),
  );

/**
 * Gives the lines from `offset`, counted from 1, as far as MOST_READ_CHARACTERS allows. An offset
 * of 0 or below starts at the first line.
 */
function pageOf(text: string, offset = 1): string {
  const rest = text.split("\n").slice(Math.max(0, offset - 1));
  let room = MOST_READ_CHARACTERS;
  // A line costs its length and one for its break. With room for 10 and three lines of 4
  // characters, the room falls to 5, 0 and -5, so `end` is 2 and two lines are shown. A result of
  // -1 means that all of it fits.
  const end = rest.findIndex((line) => (room -= line.length + 1) < 0);
  if (end < 0) return `${rest.join("\n")}\n\n${DOCUMENT_NOTE}`;
  const shown = rest.slice(0, Math.max(1, end)).join("\n").slice(0, MOST_READ_CHARACTERS);
  // At least one line counts as shown, so the next offset moves on even when the first line alone
  // exceeds the limit. From offset 5 with three lines shown, the model is told to go on at 8.
  return `${shown}\n\n[还有更多内容，用 ReadDocument 从 offset=${Math.max(1, offset) + Math.max(1, end)} 继续读取。]\n${DOCUMENT_NOTE}`;
}

interface Ports {
  shell: Pick<Shell, "runProgram">;
  extractText: ExtractText;
}

/** Puts what a file says in the place of what the library has made of its bytes. */
export function legibleResults({ cwd, credentials }: AgentQueryRequest, { shell, extractText }: Ports): HookCallback {
  const search = createSearch(shell);

  // An undefined result means that the library's own stands. Otherwise the text comes from
  // extraction, for documents, or from a second reading in the encoding that was found.
  async function legibleFile(result: FileReadOutput) {
    const isCodedText = result.type === "text" && hasCodedWords(result.file.filePath);
    // Other providers refuse a request with a PDF in it, or pass over it. A PDF without words may still be seen.
    if (isCodedText || (result.type === "pdf" && describeProvider(credentials.provider)?.isClaude !== "surely")) {
      const words = await extractText(result.file.filePath).catch(() => undefined);
      if (words === undefined) return undefined;
      const startLine = result.type === "text" ? result.file.startLine : 1;
      // The page begins where the library's did, so an offset that the model gave to Read holds
      // for the extracted words too. A PDF begins at 1.
      const content = pageOf(words, startLine);
      const numLines = content.split("\n").length;
      const file = { filePath: result.file.filePath, content, numLines, startLine, totalLines: numLines };
      return { updatedToolOutput: { type: "text", file } };
    }
    // U+FFFD is what a UTF-8 decoder puts in place of bytes it cannot read. Without it and without
    // `notText`, the library's text is kept and the file is not opened again.
    if (result.type !== "text" || !(result.file.notText || result.file.content.includes("\ufffd"))) return undefined;
    const { notText: _, ...file } = result.file;
    const encoding = await encodingOfFile(file.filePath);
    // A UTF-8 file may contain U+FFFD as a character of its own, and then there is nothing to
    // decode differently.
    if (!encoding || encoding === "utf-8") return undefined;
    const content = (await readLines(file.filePath, encoding, file.startLine, file.numLines)).join("\n");
    return {
      updatedToolOutput: { ...result, file: { ...file, content } },
      additionalContext: encodingNote(content, encoding, "mcp__texts__EditEncoded"),
    };
  }

  // Searches a second time for GBK text and adds the matches from files that the library's result
  // does not name. A search that timed out or was cut at its limit is left as it is.
  async function wholeSearch(input: GrepInput, found: GrepOutput, signal: AbortSignal) {
    if (!mayStandInGbk(input.pattern) || found.timedOut || found.appliedLimit) return undefined;
    const isList = found.mode === "files_with_matches";
    const known = isList ? found.filenames.join("\n") : (found.content ?? "");
    const options = [...searchOptions(input), ...IN_GBK];
    const { text } = await search({ options, within: input.path ?? cwd, from: cwd, signal });
    // What is left of the caller's limit: 10 with 4 known lines leaves 6. The empty string is
    // tested first, because splitting it gives one element and would count as a line.
    const room = input.head_limit ? input.head_limit - (known ? known.split("\n").length : 0) : MOST_OTHER_LINES;
    // A negative end would make `slice` count from the back. With a limit of 3 and 5 known lines,
    // -2 would let through all but the last two.
    const others = inOtherFiles(known, text).slice(0, Math.max(0, room));
    if (others.length === 0) return undefined;
    if (isList) {
      const filenames = [...found.filenames, ...others];
      return { updatedToolOutput: { ...found, filenames, numFiles: filenames.length } };
    }
    const content = [...(known ? [known] : []), ...others].join("\n");
    const numLines = (found.numLines ?? 0) + others.length;
    if (found.mode !== "count") return { updatedToolOutput: { ...found, content, numLines } };
    // A count line ends in a colon and its number, so the part after the last colon is taken and
    // colons in the path do no harm. Each such line stands for one file, which is why `numFiles`
    // grows by their number.
    const numMatches = others.reduce((sum, line) => sum + Number(line.split(":").at(-1)), found.numMatches ?? 0);
    return { updatedToolOutput: { ...found, content, numMatches, numFiles: found.numFiles + others.length } };
  }

  // Whatever is not Read is handled as Grep, so the hook must be registered for these two tools
  // alone.
  return async (event, _id, { signal }) => {
    if (event.hook_event_name !== "PostToolUse") return {};
    const { tool_name, tool_input, tool_response } = event;
    const legible =
      tool_name === "Read"
        ? legibleFile(tool_response as FileReadOutput)
        : wholeSearch(tool_input as GrepInput, tool_response as GrepOutput, signal);
    // The library's own result is better than none.
    const output = await legible.catch(() => undefined);
    return output ? { hookSpecificOutput: { hookEventName: "PostToolUse", ...output } } : {};
  };
}

/** The library's refusal advises to convert the file, which would spoil it for the program that it is from. */
export const nameEncodedEditor: HookCallback = async (event) => {
  if (event.hook_event_name !== "PostToolUseFailure") return {};
  const { file_path: path } = event.tool_input as { file_path: string };
  // A file that is missing or cannot be read gives no hint, and the library's refusal goes to the
  // model as it is.
  const encoding = await encodingOfFile(path).catch(() => undefined);
  if (!encoding || encoding === "utf-8") return {};
  const additionalContext = `文件的编码是 ${encoding.toUpperCase()}，用 mcp__texts__EditEncoded 修改它。`;
  return { hookSpecificOutput: { hookEventName: "PostToolUseFailure", additionalContext } };
};

/**
 * The cap on added lines where the search has no `head_limit`, or one of 0.
 */
const MOST_OTHER_LINES = 100;

/** As the library itself gives them to ripgrep. */
function searchOptions(input: GrepInput): string[] {
  const { pattern, glob = "", type, output_mode = "files_with_matches", multiline } = input;
  // Splits at white space, then at commas, but leaves a part with braces whole: `*.js,*.ts`
  // becomes two globs and `*.{js,ts}` stays one. An empty glob gives an empty part, which is
  // dropped below.
  const globs = glob.split(/\s+/).flatMap((one) => (one.includes("{") ? one : one.split(",")));
  const modes = { files_with_matches: ["--files-with-matches"], count: ["--count"], content: ["--line-number"] };
  // These are passed on for content output alone. A count of 0 or none adds no option.
  const around = {
    "--after-context": input["-A"],
    "--before-context": input["-B"],
    "--context": input["-C"] ?? input.context,
  };
  return [
    "--with-filename",
    "--no-heading",
    "--max-columns=500",
    ...modes[output_mode],
    ...(input["-i"] ? ["--ignore-case"] : []),
    ...(multiline ? ["--multiline", "--multiline-dotall"] : []),
    ...(type ? [`--type=${type}`] : []),
    ...globs.flatMap((one) => (one ? `--glob=${one}` : [])),
    ...(output_mode === "content" ? Object.entries(around) : []).flatMap(([name, lines]) =>
      lines ? `${name}=${lines}` : [],
    ),
    `--regexp=${pattern}`,
  ];
}
