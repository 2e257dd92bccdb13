/*
 * Detects Node, Bun, Git and, on Windows, the shells, and remembers the finding in a JSON file for
 * a day. When the cache may be used, detection runs side by side only for what it does not show as
 * available, and the file is rewritten after a change. Trouble with that file costs a fresh
 * detection or an unsaved result, but does not reject the call.
 */
import { readFile } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";
import { atomicWriteFile, errorCode } from "@riziro/storage/files";
import type { RuntimeStatus, RuntimeToolStatus } from "@riziro/shared/messages";
import { detectBun, detectGit, detectNodeRuntime, type FindInShell } from "./detect-programs";
import { detectWindowsShells } from "./detect-windows-shells";
import type { Machine } from "./machine";

const CACHE_PERIOD_MS = 24 * 60 * 60 * 1000;

interface DetectionOptions {
  cachePath: string;
  useCache: boolean;
  envLoaded: boolean;
  findInShell: FindInShell;
}

/** Finds what the machine has and keeps that in a file. With `useCache`, only what was missing is looked for again. */
export async function detectRuntimes(
  machine: Machine,
  { cachePath, useCache, envLoaded, findInShell }: DetectionOptions,
): Promise<RuntimeStatus> {
  const began = performance.now();
  const cached = useCache ? await readRuntimeCache(machine, cachePath) : undefined;
  const [node, bun, git, shell] = await Promise.all([
    cached?.node.available ? cached.node : detectNodeRuntime(machine, findInShell),
    cached?.bun.available ? cached.bun : detectBun(machine),
    cached?.git.available ? cached.git : detectGit(machine, findInShell),
    machine.platform === "win32" ? detectWindowsShells(machine, cached?.shell) : undefined,
  ]);
  // The order of the spreads matters: a cached initializedAt replaces the new one, while the tools
  // just settled and this start's envLoaded replace the cached ones.
  const status = { initializedAt: Date.now(), ...cached, node, bun, git, ...(shell && { shell }), envLoaded };
  // A different envLoaded alone causes no write, since each write sets _cachedAt anew and would
  // put off the expiry.
  if (!cached || !isDeepStrictEqual(status, { ...cached, envLoaded })) await writeRuntimeCache(cachePath, status);

  const show = (tool: RuntimeToolStatus) => (tool.available ? `✅ ${tool.version}` : `❌ ${tool.error ?? "未安装"}`);
  const shown = {
    node: show(node),
    bun: show(bun),
    git: show(git),
    ...(shell && { shell: shell.recommended ?? "⚠️ 无可用环境" }),
  };
  console.info(
    `[运行时初始化] ${cached ? "从缓存恢复完成" : "初始化完成"} (耗时 ${Math.round(performance.now() - began)}ms)`,
    shown,
  );
  return status;
}

async function readRuntimeCache(machine: Machine, path: string): Promise<RuntimeStatus | undefined> {
  try {
    const cached = JSON.parse(await readFile(path, "utf8")) as RuntimeStatus & { _cachedAt?: number };
    const { node, bun, git, shell, _cachedAt = Date.now() } = cached;
    // One vanished program discards the whole cache, not just its own entry. Tools without a path
    // are skipped, as they are detected again anyway.
    const paths = [node.path, bun.path, git.path, shell?.gitBash.path];
    if (Date.now() - _cachedAt > CACHE_PERIOD_MS) console.info("[运行时初始化] 缓存已过期，将重新检测");
    else if (paths.some((file) => file && !machine.exists(file)))
      console.info("[运行时初始化] 缓存路径已失效，将重新检测");
    else return cached;
  } catch (error) {
    if (errorCode(error) !== "ENOENT") console.warn("[运行时初始化] 读取缓存失败，将重新检测:", error);
  }
}

async function writeRuntimeCache(path: string, status: RuntimeStatus): Promise<void> {
  try {
    await atomicWriteFile(path, JSON.stringify({ ...status, _cachedAt: Date.now() }, null, 2));
  } catch (error) {
    console.warn("[运行时初始化] 写入缓存失败:", error);
  }
}
