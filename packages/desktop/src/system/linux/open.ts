import path from "node:path";
import { pathToFileURL } from "node:url";
import { runProcess, startDetached } from "../../processes";

/** Long enough to learn that nothing opens; some browsers keep their opener running for as long as they live. */
const watchMs = 1_500;

export async function openWithDefault(target: string): Promise<void> {
  const exitCode = await startDetached("xdg-open", [target], { watchMs }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") throw new Error("缺少打开文件和链接的程序，请安装 xdg-utils。");
    throw error;
  });
  if (exitCode) throw new Error("系统没有能打开它的程序");
}

export async function showInFolder(file: string): Promise<void> {
  const { exitCode } = await runProcess("gdbus", showItemsArguments(file), { timeoutMs: 3_000 }).catch(() => ({
    exitCode: null,
  }));
  if (exitCode !== 0) await openWithDefault(path.dirname(file));
}

function showItemsArguments(file: string): string[] {
  // The address stands in single quotes there, and an address may contain them.
  const address = pathToFileURL(file).href.replaceAll("'", "%27");
  const name = "org.freedesktop.FileManager1";
  return [
    "call",
    "--session",
    `--dest=${name}`,
    "--object-path=/org/freedesktop/FileManager1",
    `--method=${name}.ShowItems`,
    `['${address}']`,
    "",
  ];
}
