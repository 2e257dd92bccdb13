/** The tunnel program at work: started anew a few times when it ends by itself, and never twice at once. */
import { setTimeout as pause } from "node:timers/promises";
import type { OwnedProcess } from "@riziro/desktop/processes";

const MOST_RESTARTS = 3;
const MOST_LOG_LINES = 100;
/** The tunnel's program gets a second to tidy up, and is ended by force then. */
const LONGEST_END_MS = 4000;

/** Ends it also when the host is killed: it would keep the port of the person's server, which then turns the next one away. */
export type StartGuarded = (program: string, args: readonly string[]) => Promise<OwnedProcess>;

/** `changed` hears whatever happens by itself. */
export function createTunnelClient(startProcess: StartGuarded, changed: () => void) {
  const log: string[] = [];
  let isWanted = false;
  let generation = 0;
  let child: OwnedProcess | undefined;
  let restarts = 0;
  let timer: NodeJS.Timeout | undefined;
  /** Told to end, and not gone yet. */
  let leaving: OwnedProcess | undefined;
  let error: string | null = null;

  function note(line: string): void {
    log.push(line);
    if (log.length > MOST_LOG_LINES) log.shift();
    changed();
  }

  async function spawn(program: string, args: readonly string[], own: number): Promise<void> {
    if (!isWanted || own !== generation) return;
    const started = await startProcess(program, args);
    if (own !== generation) return started.stop();
    child = started;
    error = null;
    changed();
    started.stdin.end();
    // What it prints may hold secrets.
    started.stdout.on("data", () => log.at(-1) === "frpc 输出已脱敏" || note("frpc 输出已脱敏"));
    started.stderr.on("data", () => note("frpc 诊断输出已脱敏"));
    void started.exited.then(() => {
      if (own !== generation) return;
      child = undefined;
      if (restarts >= MOST_RESTARTS) {
        isWanted = false;
        error = "FRP 重试已用尽，请检查配置后重新启动";
        return changed();
      }
      const delay = Math.min(1000 * 2 ** restarts, 8000);
      note(`frpc 意外退出，重试 ${++restarts}/${MOST_RESTARTS}`);
      timer = setTimeout(() => {
        spawn(program, args, own).catch((cause: unknown) => {
          console.error("[FRP] 重启失败:", cause);
          isWanted = false;
          error = "FRP 重启失败";
          changed();
        });
      }, delay).unref();
    });
  }

  /** Rejects when the program cannot be ended: no other one takes its place then. Its failures are forgotten. */
  async function stop(): Promise<void> {
    isWanted = false;
    error = null;
    generation += 1;
    clearTimeout(timer);
    leaving ??= child;
    child = undefined;
    const ending = leaving;
    if (!ending) return;
    const isGone = await Promise.race([ending.stop().then(() => true), pause(LONGEST_END_MS, false, { ref: false })]);
    if (isGone) leaving = undefined;
    else throw new Error((error = "FRP 停止超时，拒绝启动新实例"));
  }

  return {
    /** Whoever was at work before has exited when the new one starts. */
    async start(program: string, args: readonly string[]): Promise<void> {
      await stop();
      isWanted = true;
      restarts = 0;
      try {
        await spawn(program, args, generation);
      } catch (cause) {
        isWanted = false;
        throw cause;
      }
    },
    stop,
    isWanted: () => isWanted,
    isBusy: () => isWanted || leaving !== undefined,
    isRunning: () => child !== undefined,
    state: () => ({ running: child !== undefined, pid: child?.pid ?? null, error, log: [...log] }),
  };
}
