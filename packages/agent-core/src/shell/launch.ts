import type { ExecutionEnv } from "../contract";

type Variables = Readonly<Record<string, string | undefined>>;

export interface Launch {
  program: string;
  args: string[];
  env: Record<string, string>;
  /** What it reads at its start. */
  input?: string;
}

/** Programs read these under either spelling, so an old one in the other spelling could win over ours. */
const ANY_CASE = new Set(["path", "http_proxy", "https_proxy", "all_proxy", "no_proxy"]);
/** A Windows value of these would mislead Linux. */
const OF_THE_SYSTEM = /^(path|home|shell|tmp|temp|tmpdir|wslenv)$/i;
/** These settings are counted, ours with the person's own, and git refuses to work when one is missing. */
const SETTING_OF_GIT = /^GIT_CONFIG_(?:KEY|VALUE)_\d+$/;

export function mergeCommandEnv(base: Variables, overrides: Variables): Record<string, string> {
  const withValue = (variables: Variables) =>
    Object.entries(variables).filter((entry): entry is [string, string] => entry[1] !== undefined);
  const replaced = new Set(Object.keys(overrides).map((name) => name.toLowerCase()));
  const isReplaced = (name: string) => ANY_CASE.has(name.toLowerCase()) && replaced.has(name.toLowerCase());
  return Object.fromEntries([...withValue(base).filter(([name]) => !isReplaced(name)), ...withValue(overrides)]);
}

/** A shorter "key" is a stand-in such as "ollama", and may be anybody's ordinary value. */
const SHORTEST_SECRET = 8;

/** No variable that holds it is passed on, even if the person has set it for the whole system. */
export function withoutSecret(variables: Variables, secret: string): Variables {
  if (secret.length < SHORTEST_SECRET) return variables;
  return Object.fromEntries(Object.entries(variables).filter(([, value]) => !value?.includes(secret)));
}

/**
 * Windows takes 32,767 characters for a program and all its arguments, in which a quotation mark counts twice; Linux takes
 * 128 KB for one. A command that writes a file may be longer.
 */
const MOST_IN_ARGUMENT = 15_000;

/** How a command gets into the person's shell. */
export function launchOf(command: string, cwd: string, execution: ExecutionEnv, hostVariables: Variables): Launch {
  const env = mergeCommandEnv(hostVariables, execution.env);
  // "cat" reads the input to its end, so what a long command starts finds nothing there, as with a short one.
  const [script, input] = command.length > MOST_IN_ARGUMENT ? ['eval "$(cat)"', { input: command }] : [command];
  const args = ["-c", script];
  if (execution.shellKind !== "wsl") return { program: execution.shellPath ?? "bash", args, env, ...input };
  // WSL lets through only the variables that WSLENV names.
  const wanted = [...Object.keys(execution.env), ...Object.keys(env).filter((name) => SETTING_OF_GIT.test(name))];
  const passed = [...new Set(wanted)].filter((name) => /^\w+$/.test(name) && !OF_THE_SYSTEM.test(name));
  const distribution = execution.wslDistro ? ["--distribution", execution.wslDistro] : [];
  return {
    program: execution.wslCommand ?? "wsl.exe",
    // Without --exec the command would be read by two shells, one after the other.
    args: [...distribution, "--cd", cwd, "--exec", "bash", ...args],
    env: { ...env, WSLENV: [env["WSLENV"], ...passed].filter(Boolean).join(":") },
    ...input,
  };
}
