/** A project's presets travel with its folder, where another instance of the program may be writing too. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { FileLockTimeout, whileFileLocked } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { PresetResolutionError } from "@riziro/shared/presets";
import { readJson } from "./workspace-files";

const WAIT = { pollMs: 50, timeoutMs: 150, staleMs: 30_000 };

export async function whileLocked<Result>(folder: string, operation: string, work: () => Result): Promise<Result> {
  if (!existsSync(folder)) {
    // Git takes it away for a branch that does not know it, and could not put it back over a new one.
    const advice = "如果项目刚切换了 Git 分支，请先切回有它的分支，再新建或修改预设";
    throw new PresetResolutionError("PRESET_WRITE_FAILED", `预设目录不存在: ${folder}。${advice}`);
  }
  const lockPath = join(folder, ".lock");
  let isTaken = false;
  const begin = () => {
    isTaken = true;
    return work();
  };
  try {
    return await whileFileLocked(lockPath, begin, { ...WAIT, operation });
  } catch (error) {
    if (isTaken) throw error;
    if (!(error instanceof FileLockTimeout)) {
      throw new PresetResolutionError("PRESET_WRITE_FAILED", `预设写锁创建失败: ${(error as Error).message}`);
    }
    const holder = readJson(lockPath);
    const who = isRecord(holder) && holder.pid ? describe(holder) : "持有者信息不可读";
    const message = `预设目录被另一个 Riziro 实例占用（${who}），请稍后重试: ${lockPath}`;
    throw new PresetResolutionError("PRESET_CONCURRENT_UPDATE", message, { lockPath, holder });
  }
}

const describe = ({ pid, operation }: Record<string, unknown>) =>
  `pid ${String(pid)} 正在执行 ${typeof operation === "string" && operation ? operation : "unknown"}`;
