/**
 * The Core on this machine. It works with this desktop's own data, and the lock of the root says whose that is. A Core that
 * wants it asks for it, and gives it back when it ends. One that has gone without that was killed, and is started again.
 */
import { spawn, type ChildProcess } from "node:child_process";
import { closeSync, mkdirSync, openSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { HttpClient } from "@riziro/desktop/network";
import { isProcessAlive, type ConfigLayout, type RootOwnership } from "@riziro/storage/root";
import { messageOf } from "@riziro/shared";
import type { CoreWay } from "../connection";
import { createCoreRequests } from "../connection/requests";
import { parseCoreDescriptor } from "../descriptor";
import { NO_ARTIFACTS, PROGRAM, SCRIPT } from "../ssh/deploy";

interface RunningCore {
  coreId: string;
  way: CoreWay;
}

export interface CoreProgramPorts {
  layout: Pick<ConfigLayout, "configDir" | "localCorePath" | "logsDir">;
  ownership: RootOwnership;
  http(): HttpClient;
  /** Where its program lies, if this desktop has one. */
  findProgram(): string | undefined;
  /** What it would break off if it took the data now. */
  listWork(): Promise<readonly string[]>;
  /** Brings to the disk what is not there yet. */
  flush(): Promise<unknown>;
  /** Puts it into the form in which a Core can go on with it. */
  prepare(): Promise<unknown>;
  /** The data has another owner from now on. */
  changed(): void;
  /** The Core's program has been started, answers now, or takes too long. */
  startingChanged(): void;
}

const ANSWER_MS = 2000;
const POLL_MS = 250;
/** From the start of its program until it answers, on a computer that has just been switched on. */
const START_MS = 60_000;
const END_MS = 30_000;
/** A program that dies sooner after it was started again is left alone. */
const SOUND_LIFE_MS = 60_000;

export type CoreProgram = ReturnType<typeof createCoreProgram>;

export function createCoreProgram(ports: CoreProgramPorts) {
  const { ownership } = ports;
  const { configDir, localCorePath, logsDir } = ports.layout;
  const logPath = join(logsDir, "core.log");
  /** Until then, or until it answers, somebody may be about to take the data. */
  let expectedUntil = 0;
  const isStarting = () => Date.now() < expectedUntil;
  let startedAgainAt = -SOUND_LIFE_MS;

  function readDescriptor() {
    try {
      return parseCoreDescriptor(readFileSync(localCorePath, "utf8"));
    } catch {
      return undefined;
    }
  }

  /** What it has left behind says nothing: it has to answer. */
  async function find(): Promise<RunningCore | undefined> {
    const found = readDescriptor();
    // The port of a dead one may be a stranger's by now, who would be shown its token and told everything.
    if (!found || !isProcessAlive(found.pid)) return undefined;
    const way = { http: ports.http(), baseUrl: `http://127.0.0.1:${found.port}`, token: found.token };
    try {
      const { coreId } = await createCoreRequests(way).identity(ANSWER_MS);
      if (coreId !== found.coreId) return undefined;
      expectedUntil = 0;
      return { coreId, way };
    } catch {
      return undefined;
    }
  }

  function launch(): ChildProcess {
    const folder = ports.findProgram();
    if (!folder) throw new Error(NO_ARTIFACTS);
    rmSync(localCorePath, { force: true });
    mkdirSync(logsDir, { recursive: true });
    const log = openSync(logPath, "a", 0o600);
    const program = spawn(join(folder, PROGRAM), [SCRIPT, "--desktop-independent"], {
      cwd: folder,
      // The program goes on when this desktop ends.
      detached: true,
      stdio: ["ignore", log, log],
      env: {
        ...process.env,
        RIZIRO_CORE_PROFILE: "independent",
        RIZIRO_CONFIG_DIR: configDir,
        RIZIRO_CORE_RUNTIME_DIR: folder,
      },
    });
    closeSync(log);
    const isGone = () => (expectedUntil = 0);
    program.on("error", (error) => {
      console.error("[Core] 本机内核无法启动:", error);
      isGone();
    });
    program.once("exit", isGone);
    program.unref();
    return program;
  }

  /**
   * True when the data is ours now: whoever had it is gone. Nothing here may wait: what the features know of the data is
   * older than what that Core has written, until they hear of the change.
   */
  function takeBack(): boolean {
    if (isStarting()) return false;
    try {
      ownership.take();
    } catch {
      return false;
    }
    if (wasKilled() && startAgain()) return false;
    rmSync(localCorePath, { force: true });
    ports.changed();
    return true;
  }

  const wasKilled = () => readDescriptor() !== undefined;

  /** False when it does not start: the data stays with this desktop. */
  function startAgain(): boolean {
    if (Date.now() - startedAgainAt <= SOUND_LIFE_MS) return false;
    try {
      startedAgainAt = Date.now();
      launch();
      makeRoom();
      console.warn("[Core] 本机内核没有在运行，正在重新启动");
      return true;
    } catch (error) {
      console.warn("[Core] 本机内核不能重新启动，数据由桌面接管:", messageOf(error));
      return false;
    }
  }

  function makeRoom(): void {
    ownership.giveUp();
    expectedUntil = Date.now() + START_MS;
  }

  async function assertFree(): Promise<void> {
    const work = await ports.listWork();
    if (work.length > 0) throw new Error(`${work.join("、")}还在进行，等它结束后再启动内核`);
  }

  return {
    isStarting,
    canStart: () => ports.findProgram() !== undefined,

    /** At the start of this desktop: it was killed while nobody was there, or ended with the whole computer. */
    async resume(isKept: boolean): Promise<void> {
      if (!ownership.isOurs || !(isKept || wasKilled())) return;
      // The person may have worked without it since.
      await ports.prepare().catch((error: unknown) => console.warn("[Core] 数据没有为内核整理好:", error));
      if (!startAgain()) rmSync(localCorePath, { force: true });
    },

    /** Waits for it as long as the data is not this desktop's again. */
    async appears(): Promise<RunningCore | undefined> {
      let wasStarting = isStarting();
      while (!ownership.isOurs) {
        const found = await find();
        const isOver = found !== undefined || takeBack();
        if (isStarting() !== wasStarting) {
          wasStarting = !wasStarting;
          ports.startingChanged();
        }
        if (isOver) return found;
        await wait(POLL_MS, undefined, { ref: false });
      }
      return undefined;
    },

    /** The Core's program asks for the data as any other Core does. */
    async start(): Promise<void> {
      if (!ownership.isOurs) return;
      await assertFree();
      const program = launch();
      const until = Date.now() + START_MS;
      while (Date.now() < until && program.exitCode === null && program.pid) {
        if (!ownership.isOurs && (await find())) return;
        await wait(POLL_MS);
      }
      program.kill();
      throw new Error(`内核没有启动成功，原因在 ${logPath} 里`);
    },

    /** A Core has started and wants to work with the data. Who is in the middle of something keeps it. */
    async giveData(): Promise<void> {
      if (!ownership.isOurs) return;
      // First: what keeps its data goes on, and is not brought to rest for nothing.
      await assertFree();
      await ports.flush();
      await ports.prepare();
      await assertFree();
      makeRoom();
      ports.changed();
    },

    /** For a Core that does not hear that it is to end. What it has stored comes back, and nobody starts it again. */
    endByForce(): void {
      // The Core has heard, and is bringing its work to an end.
      if (readDescriptor() === undefined) return;
      const owner = ownership.otherOwner();
      rmSync(localCorePath, { force: true });
      if (owner !== undefined) process.kill(owner, "SIGKILL");
    },

    /** The Core has been told to end. */
    async hasEnded(): Promise<void> {
      const until = Date.now() + END_MS;
      while (!ownership.isOurs) {
        if (Date.now() > until) throw new Error("内核还在结束它的工作，结束后数据会自动交还给桌面");
        await wait(POLL_MS);
      }
    },
  };
}
