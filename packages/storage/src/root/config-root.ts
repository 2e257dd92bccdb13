import { existsSync, renameSync } from "node:fs";
import { join, resolve } from "node:path";

/** The folder that holds all user data of one installation. */
interface ConfigRoot {
  readonly path: string;
  /** Name of the default folder in the home directory, whatever the path is. */
  readonly directoryName: string;
}

interface ConfigRootInput {
  /** Undefined when nobody can tell; then the user's real data is meant. */
  isPackaged: boolean | undefined;
  environment: Readonly<Record<string, string | undefined>>;
  homeDirectory: string;
}

const RELEASE_NAME = ".riziro";
const DEVELOPMENT_NAME = ".dazedo-dez";

export function chooseConfigRoot({ isPackaged, environment, homeDirectory }: ConfigRootInput): ConfigRoot {
  const isDevelopment = environment.RIZIRO_DEV === "1" || isPackaged === false;
  const directoryName = isDevelopment ? DEVELOPMENT_NAME : RELEASE_NAME;
  const chosen = environment.RIZIRO_CONFIG_DIR;
  return { directoryName, path: chosen ? resolve(chosen) : join(homeDirectory, directoryName) };
}

/** The folder's name from before the product was renamed. */
function formerDirectoryName(directoryName: string): string {
  return directoryName === DEVELOPMENT_NAME ? ".welto-dev" : ".welto";
}

/**
 * Brings the data of the product's former name along, once. It concerns the default folder in the home directory,
 * also when this start uses another root. Runs before any store opens; a failure does not stop the start.
 */
export function moveFormerRoot(homeDirectory: string, directoryName: string): void {
  const formerName = formerDirectoryName(directoryName);
  const target = join(homeDirectory, directoryName);
  const former = join(homeDirectory, formerName);
  try {
    if (existsSync(target) || !existsSync(former)) return;
    console.info(`[迁移] 从 ~/${formerName}/ 迁移到 ~/${directoryName}/`);
    renameSync(former, target);
    console.info("[迁移] 数据迁移完成");
  } catch (error) {
    console.error("[迁移] 数据迁移失败（不影响使用）:", error);
  }
}
