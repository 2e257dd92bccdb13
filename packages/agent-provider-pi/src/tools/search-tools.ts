// The library would download the programs for these two, or take whatever the PATH offers. Both run our own ripgrep.
import { open, stat } from "node:fs/promises";
import path from "node:path";
import type { FindToolInput, GrepToolInput } from "@earendil-works/pi-coding-agent";
import type { Shell } from "@riziro/agent-core/shell";
import { WITHOUT_SERVER_KEYS } from "@riziro/shared/permissions";
import { encodingOfText } from "@riziro/shared/text-encoding";
import type { PiLibrary } from "../library/load";
import { fromLibrary, textResult, type PiTool, type PiToolResult } from "./definition";

interface Search {
  options: string[];
  /** Absolute. */
  within: string;
  limit: number;
  signal: AbortSignal | undefined;
  nothingFound: string;
}

const ALWAYS = ["--no-config", "--hidden", "--no-require-git", "--color=never", "--path-separator=/"];
const NEVER = ["--glob=!.git", `--glob=${WITHOUT_SERVER_KEYS}`];
const LONGEST_LINE = 500;
const MOST_BYTES = 50 * 1024;
/** A folder of a server that has gone, or a pipe that is called .gitignore, would keep it waiting for ever. */
const LONGEST_SEARCH_MS = 60_000;
const TOO_LONG = "搜索用时过长，已停止，结果不完整。请用 path 缩小搜索范围";

export function createSearchTools({ pi, cwd, shell }: { pi: PiLibrary; cwd: string; shell: Shell }): PiTool[] {
  async function search({ options, within, limit, signal, nothingFound }: Search): Promise<PiToolResult> {
    const found = await stat(within).catch(() => undefined);
    if (!found) throw new Error(`Path not found: ${within}`);
    // Patterns count from where ripgrep runs, and so do the paths that it prints.
    const [folder, target] = found.isDirectory() ? [within, "."] : [path.dirname(within), path.basename(within)];
    // One zero in a log would keep all its lines back.
    const asText = found.isFile() && (await beginsAsText(within)) ? ["--text"] : [];
    const { rgPath } = await import("@vscode/ripgrep");
    const enough = new AbortController();
    const output: Buffer[] = [];
    const complaints: Buffer[] = [];
    let bytes = 0;
    const { exitCode, timedOut } = await shell.runProgram(
      rgPath,
      [...ALWAYS, ...asText, ...options, ...NEVER, "--", target],
      {
        cwd: folder,
        timeoutMs: LONGEST_SEARCH_MS,
        signal: AbortSignal.any([enough.signal, ...(signal ? [signal] : [])]),
        onStdout(piece) {
          output.push(piece);
          if ((bytes += piece.length) > 2 * MOST_BYTES) enough.abort();
        },
        onStderr: (piece) => void (complaints.length < 4 && complaints.push(piece)),
      },
    );
    signal?.throwIfAborted();

    const text = Buffer.concat(output).toString().replace(/^\.\//gm, "").replace(/\0+/g, "␀").trimEnd();
    if (timedOut && !text) throw new Error(TOO_LONG);
    if (!text && exitCode !== 0 && exitCode !== 1) throw new Error(Buffer.concat(complaints).toString().trim());
    const { content, truncated } = pi.truncateHead(text, { maxLines: Math.max(1, limit), maxBytes: MOST_BYTES });
    const notice = truncated ? MORE : "";
    return textResult(text ? content + notice + (timedOut ? TOO_LONG_NOTE : "") : nothingFound);
  }

  const grep: PiTool = {
    ...fromLibrary(pi.createGrepToolDefinition(cwd)),
    async execute(_id, input, signal) {
      const { pattern, path: within = cwd, glob, ignoreCase, literal, context, limit = 100 } = input as GrepToolInput;
      const around = Math.min(Math.max(Math.floor(context ?? 0), 0), 100);
      const options = [
        "--line-number",
        "--with-filename",
        "--no-heading",
        `--context=${around}`,
        `--max-columns=${LONGEST_LINE}`,
        "--max-columns-preview",
        `--regexp=${pattern}`,
        ...(ignoreCase ? ["--ignore-case"] : []),
        ...(literal ? ["--fixed-strings"] : []),
        ...(glob ? [globOption(glob)] : []),
      ];
      const linesPerMatch = around > 0 ? 2 * around + 2 : 1;
      const given = { within, limit: limit * linesPerMatch, signal, nothingFound: NO_MATCHES };
      const result = await search({ ...given, options });
      const found = textOf(result);
      const isCutShort = [MORE, TOO_LONG_NOTE].some((notice) => found.endsWith(notice));
      if (!/\P{ASCII}/u.test(pattern) || isCutShort) return result;
      // Texts and tables of Chinese business software hold these words in other bytes.
      const inGbk = [...options, "--encoding=gb18030", "--no-context-separator"];
      const others = await search({ ...given, options: inGbk }).then(textOf, (error: unknown) => {
        if (found === NO_MATCHES) throw error;
        return NO_MATCHES;
      });
      if (others === NO_MATCHES) return result;
      return textResult(found === NO_MATCHES ? others : withOtherFiles(found, others));
    },
  };

  const find: PiTool = {
    ...fromLibrary(pi.createFindToolDefinition(cwd)),
    execute(_id, input, signal) {
      const { pattern, path: within = cwd, limit = 1_000 } = input as FindToolInput;
      const relative = path.isAbsolute(pattern) ? path.relative(within, pattern).replaceAll(path.sep, "/") : pattern;
      // A pattern that matches a folder overrules .gitignore for it, and "*" matches them all.
      const options = ["--files", ...(/^(\*\*\/)?\*+$/.test(relative) ? [] : [globOption(relative)])];
      return search({ options, within, limit, signal, nothingFound: "No files found matching pattern" });
    },
  };

  return [grep, find];
}

const TOO_LONG_NOTE = `\n\n[${TOO_LONG}]`;
const NO_MATCHES = "No matches found";
const MORE = "\n\n[There are more results. Narrow the search or raise the limit.]";

const textOf = ({ content: [first] }: PiToolResult) => (first?.type === "text" ? first.text : "");

/** A file that was read rightly the first time would come a second time as rubbish. */
function withOtherFiles(found: string, others: string): string {
  const files = new Set(found.split("\n").flatMap((line) => /^(.+?):\d+:/.exec(line)?.[1] ?? []));
  const isKnown = (line: string) =>
    [...files].some((file) => line.startsWith(file) && /^[:-]\d+[:-]/.test(line.slice(file.length)));
  return [found, ...others.split("\n").filter((line) => !isKnown(line))].join("\n");
}

async function beginsAsText(file: string): Promise<boolean> {
  const handle = await open(file);
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(64 * 1024)).finally(() => handle.close());
  return encodingOfText(buffer.subarray(0, bytesRead)) !== undefined;
}

const globOption = (glob: string) => `--glob=${glob.replace(/^(!?)(\.\/)+/, "$1")}`;
