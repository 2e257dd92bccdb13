import { open, stat } from "node:fs/promises";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { WITHOUT_SERVER_KEYS } from "@riziro/shared/permissions";
import { encodingOfText } from "@riziro/shared/text-encoding";
import type { Shell } from "../shell";
import { hasEndlessRules } from "./search-rules";

interface Search {
  /** For ripgrep. */
  options: string[];
  /** Absolute. */
  within: string;
  /** Patterns for names count from here, and so do the paths that are found. Otherwise from `within`. */
  from?: string;
  signal?: AbortSignal | undefined;
}

const ALWAYS = ["--no-config", "--hidden", "--no-require-git", "--color=never", "--path-separator=/"];
const NEVER = ["--glob=!.git", `--glob=${WITHOUT_SERVER_KEYS}`];
/** More than any agent is told of one search. */
const MOST_BYTES = 100 * 1024;
/** A folder of a server that has gone would keep it waiting for ever. */
const LONGEST_SEARCH_MS = 60_000;
/** A search that takes longer may be stuck in an endless file of ignore rules: most have long ended by then. */
const SUSPICIOUS_MS = 1_000;
/** For a search that reads no ignore rules: it leaves out what these would mostly have left out. */
const WITHOUT_RULES = ["--no-ignore", "--glob=!node_modules", "--glob=!**/.riziro/sessions"];

/** Runs our own ripgrep: the libraries would download one, or take whatever the PATH offers. */
export const createSearch =
  (shell: Pick<Shell, "runProgram">) =>
  async ({ options, within, from, signal }: Search): Promise<{ text: string; timedOut: boolean }> => {
    const found = await stat(within).catch(() => undefined);
    if (!found) throw new Error(`Path not found: ${within}`);
    const folder = from ?? (found.isDirectory() ? within : path.dirname(within));
    // One zero in a log would keep all its lines back.
    const asText = found.isFile() && (await beginsAsText(within)) ? ["--text"] : [];
    const { rgPath } = await import("@vscode/ripgrep");

    async function run(more: readonly string[], stop?: AbortSignal) {
      const enough = new AbortController();
      const output: Buffer[] = [];
      const complaints: Buffer[] = [];
      let bytes = 0;
      const { exitCode, timedOut } = await shell.runProgram(
        rgPath,
        [...ALWAYS, ...asText, ...options, ...more, ...NEVER, "--", path.relative(folder, within) || "."],
        {
          cwd: folder,
          timeoutMs: LONGEST_SEARCH_MS,
          signal: AbortSignal.any([enough.signal, ...(signal ? [signal] : []), ...(stop ? [stop] : [])]),
          onStdout(piece) {
            output.push(piece);
            if ((bytes += piece.length) > MOST_BYTES) enough.abort();
          },
          onStderr: (piece) => void (complaints.length < 4 && complaints.push(piece)),
        },
      );
      signal?.throwIfAborted();
      return { exitCode, timedOut, output, complaints };
    }

    const over = new AbortController();
    const stuck = new AbortController();
    wait(SUSPICIOUS_MS, undefined, { signal: over.signal })
      .then(async () => (await hasEndlessRules(folder, over.signal)) && stuck.abort())
      .catch(() => {}); // it has ended before
    const first = await run([], stuck.signal).finally(() => over.abort());
    const { exitCode, timedOut, output, complaints } = stuck.signal.aborted ? await run(WITHOUT_RULES) : first;
    const text = Buffer.concat(output).toString().replace(/^\.\//gm, "").replace(/\0+/g, "␀").trimEnd();
    if (!text && !timedOut && exitCode !== 0 && exitCode !== 1)
      throw new Error(Buffer.concat(complaints).toString().trim());
    return { text, timedOut };
  };

async function beginsAsText(file: string): Promise<boolean> {
  const handle = await open(file);
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(64 * 1024)).finally(() => handle.close());
  return encodingOfText(buffer.subarray(0, bytesRead)) !== undefined;
}

/** Texts and tables of Chinese business software hold the same words in other bytes: they take a second search. */
export const mayStandInGbk = (pattern: string): boolean => /\P{ASCII}/u.test(pattern);
export const IN_GBK = ["--encoding=gb18030", "--no-context-separator"];

/** What the second search has found elsewhere. A file that was read rightly the first time would come again as rubbish. */
export function inOtherFiles(found: string, others: string): string[] {
  const files = new Set(found.split("\n").flatMap((line) => /^(.+?)(?::\d+(?::.*)?)?$/.exec(line)?.[1] ?? []));
  const isKnown = (line: string) =>
    [...files].some((file) => line.startsWith(file) && /^($|[:-]\d+([:-]|$))/.test(line.slice(file.length)));
  return others.split("\n").filter((line) => line && !isKnown(line));
}
