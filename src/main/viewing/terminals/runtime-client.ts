/** The host's end of the program that runs the terminals. It starts with the first one, and after a crash with the next. */
import { spawn, type ChildProcess } from "node:child_process";
import type { Environment } from "@riziro/desktop/processes";
import type { TerminalExitEvent, TerminalOutputEvent, TerminalRequest, TerminalState } from "@riziro/shared/messages";
import type { TerminalRuntimeEvent, TerminalRuntimeRequest } from "@riziro/shared/terminal-runtime";

export interface RuntimeClientPorts {
  /** The built terminal runtime. */
  program: string;
  /** What the shells inherit. */
  environment(): Promise<Environment>;
  onOutput(event: TerminalOutputEvent): void;
  onExit(event: TerminalExitEvent): void;
  /** All terminals have ended with their program. */
  onDown(message: string): void;
}

interface TerminalRuntimeClient {
  create(input: TerminalRequest): Promise<TerminalState>;
  /** For terminals that exist; without their program nobody hears it. */
  tell(request: Exclude<TerminalRuntimeRequest, { type: "terminal.create" | "terminal.shutdown" }>): void;
  /** Ends every shell with what runs in it. */
  stop(): Promise<void>;
}

type WaitingCreate = PromiseWithResolvers<TerminalState>;

interface Runtime {
  process: ChildProcess;
  post(request: TerminalRuntimeRequest): void;
  creates: Map<string, WaitingCreate>;
  exited: Promise<void>;
}

const START_DEADLINE_MS = 10_000;
const LONGEST_STOP_MS = 6_000;

export function createTerminalRuntimeClient(ports: RuntimeClientPorts): TerminalRuntimeClient {
  /** The newest one. An older one still ends its shells, and nobody listens to it any more. */
  let current: Runtime | undefined;
  let starting: Promise<Runtime> | undefined;
  let isStopped = false;

  async function start(): Promise<Runtime> {
    const env = await ports.environment();
    if (isStopped) throw new Error("终端运行时已停止");
    const child = spawn(process.execPath, ["--disable-sigusr1", ports.program], {
      env: env as NodeJS.ProcessEnv,
      stdio: ["ignore", "ignore", "pipe", "ipc"],
      serialization: "advanced",
      windowsHide: true,
      // What a terminal signals to the host is not meant for the shells; they end when the channel closes.
      detached: process.platform !== "win32",
    });
    const runtime: Runtime = {
      process: child,
      // A message that comes too late is told by the exit.
      post: (request) => void (child.connected && child.send(request, () => {})),
      creates: new Map(),
      exited: new Promise((resolve) => child.once("exit", () => resolve())),
    };

    function fail(message: string): void {
      clearTimeout(deadline);
      if (current !== runtime) return;
      current = undefined;
      for (const create of runtime.creates.values()) create.reject(new Error(message));
      ports.onDown(message);
    }
    const deadline = setTimeout(() => {
      fail("终端运行时启动超时");
      child.kill("SIGKILL");
    }, START_DEADLINE_MS);
    child.once("error", (error) => fail(`终端运行时错误：${error.message}`));
    child.once("exit", (code, signal) => fail(`终端运行时已退出（${code ?? signal}）`));
    child.stderr!.on("data", (text: Buffer) => console.warn(text.toString().trimEnd()));
    child.on("message", (event: TerminalRuntimeEvent) => {
      if (event.type === "terminal.ready") clearTimeout(deadline);
      if (current === runtime) hear(runtime, event);
    });
    return (current = runtime);
  }

  function hear({ creates }: Runtime, event: TerminalRuntimeEvent): void {
    switch (event.type) {
      case "terminal.created":
        creates.get(event.state.terminalId)?.resolve(event.state);
        creates.delete(event.state.terminalId);
        break;
      case "terminal.error":
        creates.get(event.terminalId)?.reject(new Error(event.message));
        creates.delete(event.terminalId);
        break;
      case "terminal.output":
        return ports.onOutput(event.event);
      case "terminal.exit":
        return ports.onExit(event.event);
    }
  }

  return {
    async create(input) {
      const runtime = current ?? (await (starting ??= start().finally(() => (starting = undefined))));
      const waiting = runtime.creates.get(input.terminalId);
      if (waiting) return waiting.promise;
      const create: WaitingCreate = Promise.withResolvers();
      runtime.creates.set(input.terminalId, create);
      runtime.post({ type: "terminal.create", input });
      return create.promise;
    },
    tell: (request) => current?.post(request),
    async stop() {
      isStopped = true;
      const runtime = current;
      if (!runtime) return;
      current = undefined;
      for (const create of runtime.creates.values()) create.reject(new Error("终端运行时已停止"));
      runtime.post({ type: "terminal.shutdown" });
      const force = setTimeout(() => runtime.process.kill("SIGKILL"), LONGEST_STOP_MS);
      await runtime.exited;
      clearTimeout(force);
    },
  };
}
