/**
 * A second mark, for processes that shed their variables. Linux has not enforced the limit on resident memory since
 * 2.4, yet hands it down to every descendant and shows it to everybody. An absurdly high one can so carry a number.
 */
import { randomInt } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { findProgram, type Environment } from "@riziro/desktop/processes";

interface MarkedLaunch {
  command: string;
  args: readonly string[];
  /** Absent where this system cannot set one. */
  limitMark?: string;
}

const LOWEST_MARK = 2n ** 62n;

/** `prlimit` turns into the program: id, streams and variables stay, and no shell reads the arguments. */
export function withLimitMark(command: string, args: readonly string[], env: Environment): MarkedLaunch {
  const prlimit = mayRaiseLimit() && findProgram("prlimit");
  // A program that is not there shall fail under its own name.
  const program = path.isAbsolute(command)
    ? existsSync(command) && command
    : path.basename(command) === command && findProgram(command, env);
  if (!prlimit || !program) return { command, args };
  const limitMark = String(LOWEST_MARK + BigInt(randomInt(2 ** 47)));
  // Only the soft limit, so that a script's `ulimit` goes on working.
  return { command: prlimit, args: [`--rss=${limitMark}:`, "--", program, ...args], limitMark };
}

function mayRaiseLimit(): boolean {
  try {
    return /^Max resident set +\S+ +unlimited/m.test(readFileSync("/proc/self/limits", "latin1"));
  } catch {
    return false; // It is not Linux.
  }
}
