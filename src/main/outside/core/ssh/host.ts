/** What is done on another host, with the person's own `ssh` and its settings. It never asks anything. */
import { mkdtemp, rm } from "node:fs/promises";
import { connect, createServer, type AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { setTimeout as wait } from "node:timers/promises";
import { shellText } from "@riziro/shared";
import { runProcess, startProcess, type ProcessResult } from "@riziro/desktop/processes";

const WITHOUT_QUESTIONS = ["-o", "BatchMode=yes", "-o", "ConnectTimeout=10"];
const COMMAND_MS = 30_000;
const UPLOAD_MS = 600_000;
const FORWARD_MS = 8000;
const FORWARD_AGAIN_MS = 3000;

interface Forward {
  localPort: number;
  stop(): Promise<void>;
}

export type SshHost = ReturnType<typeof createSshHost>;

export function createSshHost(host: string) {
  async function run(command: string, timeoutMs = COMMAND_MS): Promise<ProcessResult> {
    const result = await runProcess("ssh", [...WITHOUT_QUESTIONS, host, command], { timeoutMs });
    if (result.interruption === "timeout") throw new Error(`SSH 命令超时：${host}`);
    return result;
  }

  /** Runs a command that must work. Gives what it has written. */
  async function must(failure: string, command: string): Promise<string> {
    const result = await run(command);
    if (result.exitCode !== 0) throw new Error(`${failure}：${reasonOf(result)}`);
    return result.stdout;
  }

  /** Into a folder that is not there yet. */
  async function upload(localDir: string, remoteDir: string): Promise<void> {
    const unpack = `mkdir -p ${shellText(remoteDir)} && tar -xf - -C ${shellText(remoteDir)}`;
    const remote = await startProcess("ssh", [...WITHOUT_QUESTIONS, host, unpack]);
    const local = await startProcess("tar", ["-C", localDir, "-cf", "-", "."]);
    let complaint = "";
    remote.stderr.setEncoding("utf8").on("data", (text: string) => (complaint += text));
    local.stderr.resume();
    remote.stdout.resume();
    let isLate = false;
    const timer = setTimeout(() => {
      isLate = true;
      void Promise.all([remote.stop(), local.stop()]);
    }, UPLOAD_MS);
    try {
      // Who stops reading says why in its own way.
      await pipeline(local.stdout, remote.stdin).catch(() => {});
      const [packed, unpacked] = await Promise.all([local.exited, remote.exited]);
      if (isLate) throw new Error(`SSH 运行目录上传超时：${host}`);
      if (unpacked.exitCode !== 0) throw new Error(complaint.trim() || `远端解包失败（退出码 ${unpacked.exitCode}）`);
      if (packed.exitCode !== 0) throw new Error(`本地打包失败（退出码 ${packed.exitCode}）`);
    } finally {
      clearTimeout(timer);
      await Promise.all([remote.stop(), local.stop()]);
    }
  }

  /**
   * A port of this machine that leads to one of the host. It comes back by itself, under the same number. This process has
   * the port all the while, and `ssh` a place that only the person can reach: whoever else came to listen there would be
   * told the Core's key.
   */
  async function forward(remotePort: number): Promise<Forward> {
    const folder = await mkdtemp(join(tmpdir(), "riziro-ssh-"));
    const place = join(folder, "core");
    const server = createServer((line) => {
      // When one end is gone, so is the other.
      pipeline(line, connect(place), line).catch(() => {});
    });
    const settings = [
      "BatchMode=yes",
      "ExitOnForwardFailure=yes",
      "ServerAliveInterval=15",
      "StreamLocalBindUnlink=yes",
    ];
    const options = settings.flatMap((setting) => ["-o", setting]);
    const start = () => startProcess("ssh", ["-N", ...options, "-L", `${place}:127.0.0.1:${remotePort}`, host]);
    const stopping = new AbortController();
    let tunnel = await start();
    const stop = async () => {
      stopping.abort();
      server.close();
      await tunnel.stop();
      await rm(folder, { recursive: true, force: true });
    };
    try {
      await Promise.race([
        waitForAnswer(place),
        tunnel.exited.then(() => Promise.reject(new Error("SSH 端口转发提前退出"))),
      ]);
      await new Promise<void>((resolve, reject) => server.once("error", reject).listen(0, "127.0.0.1", resolve));
    } catch (error) {
      await stop();
      throw error;
    }
    void (async () => {
      while (!stopping.signal.aborted) {
        await tunnel.exited;
        await wait(FORWARD_AGAIN_MS, undefined, { ref: false });
        if (!stopping.signal.aborted) tunnel = await start();
      }
    })().catch((error: unknown) => console.error("[Core] SSH 端口转发没能恢复:", error));
    return { localPort: (server.address() as AddressInfo).port, stop };
  }

  return { name: host, run, must, upload, forward };
}

export const reasonOf = ({ stderr, exitCode }: Pick<ProcessResult, "stderr" | "exitCode">): string =>
  stderr.trim() || `退出码 ${exitCode}`;

async function waitForAnswer(place: string): Promise<void> {
  const until = Date.now() + FORWARD_MS;
  while (Date.now() < until) {
    if (await answers(place)) return;
    await wait(100);
  }
  throw new Error("SSH 端口转发未建立（检查密钥/known_hosts/网络）");
}

const answers = (place: string) =>
  new Promise<boolean>((resolve) => {
    const socket = connect(place, () => resolve(true));
    socket.once("error", () => resolve(false));
    socket.once("connect", () => socket.destroy());
  });
