import { spawn } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { projectFolder } from "../../tools/setup/project.mjs";
import { addressesFile } from "../../tools/testing/addresses-file";
import { ownProcess } from "./own-process";
import { processesOf } from "./processes";
import { until } from "./until";

export interface HostOptions {
  /** Home folder of an earlier start; by default a new, empty one. */
  home?: string;
  environment?: Readonly<Record<string, string>>;
  /** Files that lie in the home folder before the start, by their path in it. */
  files?: Record<string, string>;
  /** Somebody who has never seen Riziro: it welcomes them and leads them through the window. */
  isNewcomer?: boolean;
  /** Built host to run instead of the one that `npm start` runs. */
  program?: string;
  /** Starts an installed release by its starter, instead of the built host. */
  starter?: string;
  /** What it is started with, a link for example. */
  args?: readonly string[];
  /** Starts with one of the project's own commands, as in a terminal. */
  npm?: "start" | "dev";
}

/** The host as `npm start` runs it, in a home of its own. */
export interface HostProcess {
  readonly home: string;
  /** Folder with the user's data. */
  readonly root: string;
  readonly id: number;
  /** What it was given beside what every program gets. */
  readonly environment: Readonly<Record<string, string>>;
  /** Everything that it wrote so far. */
  log(): string;
  readonly exit: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
  logged(text: string): Promise<void>;
  /** Asks as Ctrl+C does, and resolves with the exit code. */
  stop(): Promise<number | null>;
  /** Ends it at once, without any chance to save. */
  kill(): Promise<void>;
  /** Ends everything that still runs with this home. */
  end(): Promise<void>;
}

export function startHostProcess(options: HostOptions = {}): HostProcess {
  const home = options.home ?? mkdtempSync(path.join(tmpdir(), "riziro-home-"));
  const environment = {
    ...surroundings(),
    HOME: home,
    RIZIRO_DEVTOOLS_PORT: "0",
    RIZIRO_LOG_IN_TERMINAL: "1",
    // Nothing leaves this machine.
    RIZIRO_DISCOVERY_ADDRESS: "127.0.0.1",
    RIZIRO_ADDRESSES: addressesFile(),
    ...options.environment,
  };
  const root = rootOf(environment, options.npm === "dev");
  for (const [name, content] of Object.entries(options.files ?? {})) {
    const file = path.join(home, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
  }

  if (!options.isNewcomer) skipWelcome(path.join(root, "settings.json"));

  const { npm, starter, program = path.join(projectFolder, "dist/main/index.js") } = options;
  const [command, ...args] = npm ? ["npm", "run", npm] : starter ? [starter] : [process.execPath, program];
  const host = ownProcess(
    spawn(command!, [...args, ...(options.args ?? [])], {
      cwd: projectFolder,
      env: environment,
      stdio: ["ignore", "pipe", "pipe"],
      detached: npm !== undefined,
    }),
  );
  let log = "";
  for (const output of [host.stdout, host.stderr]) output.setEncoding("utf8").on("data", (text) => (log += text));
  const exit: HostProcess["exit"] = new Promise((resolve) => {
    host.once("close", (code, signal) => resolve({ code, signal }));
  });

  return {
    home,
    root,
    id: host.pid!,
    environment: options.environment ?? {},
    exit,
    log: () => log,
    async logged(text) {
      await until(`the log says "${text}"`, () => log.includes(text)).catch((error: Error) => {
        throw new Error(`${error.message}\nIt ends with: ${log.slice(-2_000)}`);
      });
    },
    async stop() {
      // A terminal tells all processes of the command at once.
      process.kill(npm ? -host.pid! : host.pid!, "SIGINT");
      return (await exit).code;
    },
    async kill() {
      host.kill("SIGKILL");
      await exit;
    },
    async end() {
      host.kill("SIGKILL");
      // Again and again: a browser that is just starting has children that the last look did not show.
      await until("its processes are gone", () => {
        const living = processesOf(home);
        for (const { id } of living) {
          try {
            process.kill(id, "SIGKILL");
          } catch {
            // It has ended meanwhile.
          }
        }
        return living.length === 0;
      });
    },
  };
}

/** Of our own environment the host gets only what every program needs. */
function surroundings(): Record<string, string> {
  const needed = [
    "PATH",
    "LANG",
    "TMPDIR",
    "SystemRoot",
    "TEMP",
    "DISPLAY",
    "WAYLAND_DISPLAY",
    "XAUTHORITY",
    "XDG_CONFIG_DIRS",
    "LIBGL_DRIVERS_PATH",
  ];
  return Object.fromEntries(needed.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : [])));
}

/** Whatever else the test has put into the settings stays, damage too. */
function skipWelcome(file: string): void {
  const seen = { onboardingCompleted: true, coachTourVersion: 1_000, tutorialBannerDismissed: true };
  try {
    const settings = existsSync(file) ? (JSON.parse(readFileSync(file, "utf8")) as object) : {};
    // A host may be running in this home.
    if ("onboardingCompleted" in settings) return;
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, JSON.stringify({ ...seen, ...settings }));
  } catch {
    // A test of what cannot be read.
  }
}

function rootOf(environment: Readonly<Record<string, string>>, isDevelopment: boolean): string {
  const name = isDevelopment ? ".dazedo-dez" : ".riziro";
  return environment.RIZIRO_CONFIG_DIR ?? path.join(environment.HOME!, name);
}
