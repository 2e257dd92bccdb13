/**
 * What must hold before anything else runs: this process is the one that owns the configuration root. Order counts:
 * the root's name, the one running instance, the move of a former root, the execution lock; only then are stores opened.
 */
import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import type { Release } from "@riziro/desktop";
import { claimInstance, type StartMessage } from "@riziro/desktop/instance";
import {
  assertReadableData,
  chooseConfigRoot,
  createRootOwnership,
  layoutOf,
  moveFormerRoot,
  type ConfigLayout,
  type RootOwnership,
} from "@riziro/storage/root";
import { parseCoreDescriptor } from "./outside/core/descriptor";
import { startLogFile } from "./application/shell/log/log-file";

export interface Ground {
  layout: ConfigLayout;
  isPackaged: boolean;
  /** A Core on this machine may work with the data; then it is that one's. */
  ownership: RootOwnership;
  /** A start that finds nobody listening waits a few seconds for this process to end, and is then the first one. */
  onSecondStart(listener: (start: StartMessage) => void): Release;
  /** Gives the root back; the last thing that the process does. */
  release(): Promise<void>;
}

/**
 * Given to a second start, it ends the running host in the ordered way. Only in the first place: what follows a link may be
 * a part of it, which somebody else has written.
 */
export const QUIT_ARGUMENT = "--quit";
/** As `--quit`, and the host gives its data to the Core that says so. */
export const GIVE_DATA_ARGUMENT = "--give-data-to-core";

/**
 * Undefined when a running Riziro took over this start, or when there is none to end. Throws when another program owns
 * the root.
 */
export async function takeGround(environment: NodeJS.ProcessEnv): Promise<Ground | undefined> {
  const isPackaged = environment.RIZIRO_DEV !== "1";
  const homeDirectory = homedir();
  const root = chooseConfigRoot({ isPackaged, environment, homeDirectory });
  const instance = await claimInstance({
    root: root.path,
    message: { args: process.argv.slice(2), cwd: process.cwd() },
  });
  const asksToQuit = process.argv[2] === QUIT_ARGUMENT;
  if (instance.kind === "handed-over") {
    console.info(asksToQuit ? "已请求正在运行的 Riziro 退出。" : "Riziro 已在运行，已切换到它的窗口。");
    return undefined;
  }
  if (instance.kind === "unanswered") throw new Error("同一配置根已有 Core 执行进程，但它没有响应；请结束它后重试");
  if (asksToQuit) {
    await instance.release();
    console.info("没有正在运行的 Riziro。");
    return undefined;
  }

  try {
    moveFormerRoot(homeDirectory, root.directoryName);
    const layout = layoutOf(root.path);
    assertReadableData(layout);
    const ownership = createRootOwnership(root.path);
    takeUnlessCoreHas(ownership, layout);
    const stopLogFile = startLogFile(layout.logsDir, {
      showsInTerminal: !isPackaged || environment.RIZIRO_LOG_IN_TERMINAL === "1",
    });
    const mode = isPackaged ? "正式版本" : "开发模式";
    console.info(`[配置] 默认配置目录名: ~/${root.directoryName}/（${mode}）；实际路径可由 RIZIRO_CONFIG_DIR 覆盖`);
    return {
      layout,
      isPackaged,
      ownership,
      onSecondStart: instance.onSecondStart,
      async release() {
        ownership.giveUp();
        await instance.release();
        stopLogFile();
      },
    };
  } catch (error) {
    await instance.release();
    throw error;
  }
}

/** A Core that works with the data has written down how it can be reached. Any other program has no business there. */
function takeUnlessCoreHas(ownership: RootOwnership, { localCorePath }: ConfigLayout): void {
  try {
    ownership.take();
  } catch (error) {
    if (!existsSync(localCorePath) || !parseCoreDescriptor(readFileSync(localCorePath, "utf8"))) throw error;
  }
}
