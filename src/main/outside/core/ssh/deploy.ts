/** Brings the Core that this program carries to a host, starts it there unless it runs already, and leads to it. */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { shellText } from "@riziro/shared";
import { DESCRIPTOR, parseCoreDescriptor, type CoreDescriptor } from "../descriptor";
import { reasonOf, type SshHost } from "./host";

export const PROGRAM = "riziro-core";
export const SCRIPT = "core.js";
const START_MS = 20_000;
const POLL_MS = 250;

const platforms: Readonly<Record<string, string>> = { Linux: "linux", Darwin: "darwin" };
const processors: Readonly<Record<string, string>> = { x86_64: "x64", amd64: "x64", aarch64: "arm64", arm64: "arm64" };

export interface SshDeployment {
  baseUrl: string;
  token: string;
  coreId: string;
  /** The way there ends. The Core goes on. */
  stop(): Promise<void>;
}

/** Where the program for other hosts lies. */
export const findArtifacts = (candidates: readonly string[]): string | undefined =>
  candidates.find((folder) => [PROGRAM, SCRIPT].every((name) => existsSync(join(folder, name))));
export const NO_ARTIFACTS = "未找到可部署的 Core 产物（需要 apps/core/dist 或打包 resources/bin）";

export async function deployCore(host: SshHost, artifacts: string): Promise<SshDeployment> {
  const home = await probe(host);
  const files = await readdir(artifacts);
  const key = createHash("sha256").update(await readFile(join(artifacts, SCRIPT)));
  if (files.includes("core-runtime.json")) key.update(await readFile(join(artifacts, "core-runtime.json")));
  const configDir = `${home}/.riziro`;
  const runtimeDir = `${configDir}/remote/${key.digest("hex").slice(0, 16)}`;
  await install(host, artifacts, { files, runtimeDir });

  const running = await readDescriptor(host, configDir);
  const core = running ?? (await start(host, { configDir, runtimeDir }));
  const { localPort, stop } = await host.forward(core.port);
  return { baseUrl: `http://127.0.0.1:${localPort}`, token: core.token, coreId: core.coreId, stop };
}

/** Only the same kind of machine can run what this one carries. Gives the home folder. */
async function probe(host: SshHost): Promise<string> {
  const output = await host.must("SSH 连接失败", `uname -s; uname -m; printf %s "$HOME"`);
  const [system, machine, home] = output.split(/\r?\n/);
  if (!system || !machine || !home) throw new Error("SSH 探测输出不完整（uname/$HOME）");
  const [platform, processor] = [platforms[system], processors[machine]];
  if (!platform || !processor) throw new Error(`不支持的远端平台: ${system}/${machine}`);
  const [there, here] = [`${platform}-${processor}`, `${process.platform}-${process.arch}`];
  if (there !== here) throw new Error(`远端平台 ${there} 与随包 Core 产物 ${here} 不一致`);
  return home;
}

/** Under its name stands only what has arrived whole. */
async function install(
  host: SshHost,
  artifacts: string,
  { files, runtimeDir }: { files: readonly string[]; runtimeDir: string },
): Promise<void> {
  const isWhole = async (folder: string) => {
    const tests = files.map((name) => `test -${name === PROGRAM ? "x" : "e"} ${shellText(`${folder}/${name}`)}`);
    return (await host.run(tests.join(" && "))).exitCode === 0;
  };
  if (await isWhole(runtimeDir)) return;
  const arriving = `${runtimeDir}.${crypto.randomUUID()}`;
  await host.must("远端目录创建失败", `mkdir -p ${shellText(arriving)}`);
  try {
    await host.upload(artifacts, arriving).catch((error: unknown) => {
      throw new Error(`Core 运行目录上传失败：${(error as Error).message}`, { cause: error });
    });
    await host.must("Core 权限设置失败", `chmod 755 ${shellText(`${arriving}/${PROGRAM}`)}`);
    if (!(await isWhole(arriving))) {
      throw new Error("Core 运行目录部署后仍缺少必需文件（core.js / riziro-core / core-runtime.json / node_modules）");
    }
    const replace = `rm -rf ${shellText(runtimeDir)} && mv ${shellText(arriving)} ${shellText(runtimeDir)}`;
    await host.must("远端目录创建失败", replace);
  } catch (error) {
    await host.run(`rm -rf ${shellText(arriving)}`).catch(() => {});
    throw error;
  }
}

/** Of a Core that is alive. */
async function readDescriptor(host: SshHost, configDir: string): Promise<CoreDescriptor | undefined> {
  const { stdout } = await host.run(`cat ${shellText(`${configDir}/${DESCRIPTOR}`)} 2>/dev/null`);
  const found = parseCoreDescriptor(stdout);
  if (!found) return undefined;
  // After a restart of the host its number may be somebody else's.
  const isCore = `case "$(ps -p ${found.pid} -o args= 2>/dev/null)" in ""|*${SCRIPT}*|*${PROGRAM}*) ;; *) exit 1;; esac`;
  return (await host.run(`kill -0 ${found.pid} 2>/dev/null && ${isCore}`)).exitCode === 0 ? found : undefined;
}

async function start(
  host: SshHost,
  { configDir, runtimeDir }: { configDir: string; runtimeDir: string },
): Promise<CoreDescriptor> {
  const variables = [
    "RIZIRO_CORE_PROFILE=independent",
    `RIZIRO_CONFIG_DIR=${shellText(configDir)}`,
    `RIZIRO_CORE_RUNTIME_DIR=${shellText(runtimeDir)}`,
  ].join(" ");
  const program = `nohup ./${PROGRAM} ${SCRIPT} --desktop-independent >> core.log 2>&1 < /dev/null & echo $!`;
  const started = await host.run(`cd ${shellText(runtimeDir)} && { ${variables} ${program}; }`);
  if (started.exitCode !== 0) throw new Error(`远端 Core 启动失败：${reasonOf(started)}`);
  const until = Date.now() + START_MS;
  while (Date.now() < until) {
    const core = await readDescriptor(host, configDir);
    if (core) return core;
    await wait(POLL_MS);
  }
  throw new Error("远端 Core 未在超时内发布连接描述符（检查 core.log）");
}
