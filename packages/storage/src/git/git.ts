/** The one way in which the host runs git. Neither call throws, and no shell ever reads an argument. */
import { devNull } from "node:os";
import { runProcess, type Environment } from "@riziro/desktop/processes";
import { LIST_NAMED_PROGRAMS, withoutNamedPrograms } from "./named-programs";

interface GitRunOptions {
  input?: string | Uint8Array;
  /** Added to the environment. */
  env?: Environment;
  timeoutMs?: number;
  maxOutputBytes?: number;
  signal?: AbortSignal;
}

export interface HermeticOptions extends GitRunOptions {
  gitDir?: string;
  /** Also the folder that git runs in. */
  workTree?: string;
  indexFile?: string;
}

export interface GitRunResult {
  /** Git has ended by itself, with code 0. */
  ok: boolean;
  /** Untrimmed. */
  readonly stdout: string;
  stdoutBytes: Buffer;
  /** Ends with our own words when git could not start or was ended. */
  stderr: string;
  /** Null when git never ran or was ended. */
  code: number | null;
}

export interface Git {
  /** Of the program. */
  readonly path: string;
  /** For repositories of our own: with our identity, and with nothing of the person's or the system's configuration. */
  run(args: readonly string[], options?: HermeticOptions): Promise<GitRunResult>;
  /**
   * In a folder of the person's. The repository may have come from anybody, so no hook, filter, diff driver or monitor
   * that it names is run, and git reaches no other machine. Paths among the arguments are names, never patterns.
   */
  runIn(folder: string, args: readonly string[], options?: GitRunOptions): Promise<GitRunResult>;
}

const TIMEOUT_MS = 120_000;
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;
/** Git for Windows knows this name, and not the system's own. */
const NOWHERE = process.platform === "win32" ? "/dev/null" : devNull;
const ALWAYS = [
  "core.quotePath=false",
  "core.fsmonitor=",
  `core.hooksPath=${NOWHERE}`,
  "gc.auto=0",
  // Git for Windows otherwise sees no path of more than 260 characters.
  "core.longpaths=true",
];

const HERMETIC: Environment = {
  HOME: NOWHERE,
  XDG_CONFIG_HOME: NOWHERE,
  GIT_CONFIG_GLOBAL: NOWHERE,
  GIT_CONFIG_NOSYSTEM: "1",
  GIT_ATTR_NOSYSTEM: "1",
  GIT_AUTHOR_NAME: "Riziro",
  GIT_AUTHOR_EMAIL: "riziro@localhost",
  GIT_COMMITTER_NAME: "Riziro",
  GIT_COMMITTER_EMAIL: "riziro@localhost",
};

export function createGit(gitPath: string): Git {
  async function start(settings: string[], args: readonly string[], options: GitRunOptions, cwd?: string) {
    const { timeoutMs = TIMEOUT_MS, maxOutputBytes = MAX_OUTPUT_BYTES } = options;
    const configured = [...ALWAYS, ...settings].flatMap((setting) => ["-c", setting]);
    try {
      const { exitCode, interruption, stderr, stdoutBytes } = await runProcess(gitPath, [...configured, ...args], {
        ...options,
        ...(cwd && { cwd }),
        env: environmentWith(options.env),
        timeoutMs,
        maxOutputBytes,
      });
      if (!interruption) return resultOf(exitCode, stderr, stdoutBytes);
      const why = {
        timeout: `git 命令超时（${timeoutMs}ms）`,
        "output-limit": `git 输出超过 ${maxOutputBytes} 字节，已中止`,
        abort: "git 命令已取消",
      }[interruption];
      return resultOf(null, `${stderr && `${stderr}\n`}${why}：${args.join(" ")}`, stdoutBytes);
    } catch (error) {
      return resultOf(null, (error as Error).message);
    }
  }

  return {
    path: gitPath,
    run(args, { gitDir, workTree, indexFile, ...options } = {}) {
      const places = [...(gitDir ? ["--git-dir", gitDir] : []), ...(workTree ? ["--work-tree", workTree] : [])];
      const env = { ...HERMETIC, ...options.env, ...(indexFile && { GIT_INDEX_FILE: indexFile }) };
      return start([], [...places, ...args], { ...options, env }, workTree ?? gitDir);
    },

    async runIn(folder, args, options = {}) {
      const named = await start([], LIST_NAMED_PROGRAMS, { ...options, input: "" }, folder);
      // Code 1: the configuration names nothing of the kind.
      if (!named.ok && named.code !== 1) return named;
      const disarmed = withoutNamedPrograms(named.stdout, args);
      if (!disarmed) return resultOf(null, "仓库的 git 配置含有无法安全停用的程序，已拒绝执行");
      return start(disarmed.settings, disarmed.args, options, folder);
    },
  };
}

/** The host may itself have been started by git (in a hook, by an alias): what points at that repository stays behind. */
function environmentWith(added: Environment = {}): Environment {
  const inherited = Object.entries(process.env).filter(([name]) => !/^GIT_(?!EXEC_PATH$|CONFIG_GLOBAL$)/i.test(name));
  return {
    ...Object.fromEntries(inherited),
    LC_ALL: "C",
    GIT_OPTIONAL_LOCKS: "0",
    GIT_LITERAL_PATHSPECS: "1",
    // A partial clone fetches what it lacks, with the programs that its configuration names for that.
    GIT_ALLOW_PROTOCOL: "none",
    ...added,
    GIT_TERMINAL_PROMPT: "0",
  };
}

function resultOf(code: number | null, stderr: string, bytes: Uint8Array = new Uint8Array()): GitRunResult {
  const stdoutBytes = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  return {
    ok: code === 0,
    code,
    stderr,
    stdoutBytes,
    get stdout() {
      return stdoutBytes.toString("utf8");
    },
  };
}
