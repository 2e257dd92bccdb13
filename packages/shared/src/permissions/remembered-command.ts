/** For which commands "always allow" holds. It must not cover more than the person had in mind. */
import { shellText } from "../shell-text";
import type { ActingCommand } from "./command-line";
import { isElsewhere, readCall, unwrapped } from "./programs";
import { textsOf } from "./programs/looks";
import { readShellScript } from "./shell-script";

interface CommandScope {
  /** The program with the words that say what it is to do, or the whole command. */
  command: string;
  /** Only this very command, letter by letter. */
  isExact?: true;
}

/**
 * Such variables change how a program speaks, not what it does, and let it load no more than the project's own modules.
 */
const harmlessSetting =
  /^(CI|DEBUG|TZ|LANG|LC_\w+|TERM|COLUMNS|LINES|PORT|(NO|FORCE)_COLOR|CLICOLOR(_FORCE)?|NODE_ENV|LOG_LEVEL|RUST_(LOG|BACKTRACE)|PYTHON(UNBUFFERED|DONTWRITEBYTECODE|UTF8|IOENCODING)|VITE_\w+|NEXT_PUBLIC_\w+|REACT_APP_\w+|CGO_ENABLED|GOOS|GOARCH)=|^PYTHONPATH=(\.|\w[\w/-]*)$/;

/** With these any program starts others, obeys another file, writes elsewhere, or clears away what it finds there. */
const reachesFurther =
  /^--?((tool)?exec(ute|-batch)?|config|plugin|basetemp|(out|dist|dest|target)(put)?-?(dir|path|file|folder)?)(=|$)|^--(clean|clear|delete|empty|overwrite|purge|remove)/i;

/** Undefined for a command whose words the line alone does not tell, and for one that is handed what could be a program. */
export function scopeOf({ words, settings, isFed }: ActingCommand): CommandScope | undefined {
  const isData = /^python3? -m json\.tool( |$)/.test(textsOf(words).join(" "));
  if ((isFed && !isData) || words.some(({ isUnknown }) => isUnknown)) return undefined;
  const call = unwrapped(textsOf(words));
  const isUsual = [...settings, ...call.settings].every((setting) => harmlessSetting.test(setting));
  const command = isUsual ? rememberedAs(call.words) : undefined;
  return command ? { command } : exactScopeOf({ words, settings });
}

function rememberedAs(words: readonly string[]): string | undefined {
  const call = readCall(words);
  if (words.some((word) => reachesFurther.test(word))) return undefined;
  if (call.rows.some(({ row, words }) => row.unless?.(words, call.command))) return undefined;
  const command = call.rows.at(-1)!.row.remembered?.(call, rememberedAs);
  // In other words a shell could find another command, or more than one.
  return command?.split(" ").every((word) => /^[^\s'"*?[{=]+$/.test(word)) ? command : undefined;
}

export function exactScopeOf({ words, settings }: Pick<ActingCommand, "words" | "settings">): CommandScope {
  const [first, ...rest] = words.map((word) => (word.isPattern ? word.text : asWritten(word.text)));
  return {
    command: [...settings.map((setting) => asWritten(setting)), readCall([first!]).name[0], ...rest].join(" "),
    isExact: true,
  };
}

/** Whether it runs a file that somebody can rewrite until then. */
export function runsFile(line: string): boolean {
  const calls = readShellScript(line)?.pipelines.flat() ?? [];
  return calls.some(({ words }) => runsFileOfCall(textsOf(words)));
}

function runsFileOfCall(given: readonly string[]): boolean {
  const [program = "", ...rest] = unwrapped(given).words;
  if (isElsewhere(program)) return true;
  return readCall([program, ...rest]).rows.some(
    ({ row, words }) =>
      (row.runsScripts && /^[^-]/.test(words[0] ?? "")) ||
      row
        .starts?.(words)
        .some((started) => (typeof started === "string" ? runsFile(started) : runsFileOfCall(started))),
  );
}

/** A word as people write it: in quotes only where a shell needs them. `plain` is what needs none. */
export function asWritten(word: string, plain = /^[\w\p{L}\p{N}@%+=:,./~-]+$/u): string {
  if (plain.test(word)) return word;
  return word.includes("'") && !/["$`\\!]/.test(word) ? `"${word}"` : shellText(word);
}
