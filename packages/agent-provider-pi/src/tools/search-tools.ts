// The library would download the programs for these two, or take whatever the PATH offers.
import path from "node:path";
import type { FindToolInput, GrepToolInput } from "@earendil-works/pi-coding-agent";
import type { Shell } from "@riziro/agent-core/shell";
import { createSearch, IN_GBK, inOtherFiles, mayStandInGbk } from "@riziro/agent-core/texts";
import type { PiLibrary } from "../library/load";
import { fromLibrary, textResult, type PiTool, type PiToolResult } from "./definition";

/**
 * What both tools hand to `search`. `limit` counts lines of output, not matches, so a caller that
 * asks for context has to raise it first.
 */
interface Search {
  options: string[];
  /** Absolute. */
  within: string;
  limit: number;
  signal: AbortSignal | undefined;
  nothingFound: string;
}

const LONGEST_LINE = 500;
const MOST_BYTES = 50 * 1024;
const TOO_LONG = "搜索用时过长，已停止，结果不完整。请用 path 缩小搜索范围";

export function createSearchTools({ pi, cwd, shell }: { pi: PiLibrary; cwd: string; shell: Shell }): PiTool[] {
  const searchFiles = createSearch(shell);

  // A timeout with nothing to show is an error, while one with some output keeps it and says at
  // the end that it is incomplete. Both notes can follow each other, the one on time last.
  async function search({ options, within, limit, signal, nothingFound }: Search): Promise<PiToolResult> {
    const { text, timedOut } = await searchFiles({ options, within, signal });
    if (timedOut && !text) throw new Error(TOO_LONG);
    // At least one line is asked for, even with a limit of 0 or below. The bound in bytes holds
    // beside it, so long lines can end the result before the limit does.
    const { content, truncated } = pi.truncateHead(text, { maxLines: Math.max(1, limit), maxBytes: MOST_BYTES });
    const notice = truncated ? MORE : "";
    return textResult(text ? content + notice + (timedOut ? TOO_LONG_NOTE : "") : nothingFound);
  }

  const grep: PiTool = {
    ...fromLibrary(pi.createGrepToolDefinition(cwd)),
    async execute(_id, input, signal) {
      const { pattern, path: within = cwd, glob, ignoreCase, literal, context, limit = 100 } = input as GrepToolInput;
      // Brought to a whole number from 0 to 100: 2.7 becomes 2, -1 becomes 0 and 500 becomes 100.
      const around = Math.min(Math.max(Math.floor(context ?? 0), 0), 100);
      // The pattern is joined to its option by "=", so one such as "-x" is not taken for an option
      // itself.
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
      // With 2 lines of context a match takes up to 6 lines: itself, two before, two after and a
      // separator. A limit of 100 then lets 600 lines through.
      const linesPerMatch = around > 0 ? 2 * around + 2 : 1;
      const given = { within, limit: limit * linesPerMatch, signal, nothingFound: NO_MATCHES };
      const result = await search({ ...given, options });
      const found = textOf(result);
      // A result that is already cut short gets no second search, which could only add to what is
      // too much.
      const isCutShort = [MORE, TOO_LONG_NOTE].some((notice) => found.endsWith(notice));
      if (!mayStandInGbk(pattern) || isCutShort) return result;
      // The second pass reads files as GBK. Its failure counts only if the first pass found
      // nothing; otherwise the matches at hand are worth more than the error.
      const others = await search({ ...given, options: [...options, ...IN_GBK] }).then(textOf, (error: unknown) => {
        if (found === NO_MATCHES) throw error;
        return NO_MATCHES;
      });
      if (others === NO_MATCHES) return result;
      return textResult(found === NO_MATCHES ? others : [found, ...inOtherFiles(found, others)].join("\n"));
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
/**
 * Also the sign by which `grep` knows an empty result, so it must stay the exact text that
 * `search` returns.
 */
const NO_MATCHES = "No matches found";
const MORE = "\n\n[There are more results. Narrow the search or raise the limit.]";

const textOf = ({ content: [first] }: PiToolResult) => (first?.type === "text" ? first.text : "");

const globOption = (glob: string) => `--glob=${glob.replace(/^(!?)(\.\/)+/, "$1")}`;
