import { runProcess } from "./run-process";

/**
 * For programs that show themselves to the person. On Linux they take their language from here. They also read names and
 * arguments by the locale: under none, or one that is named but not installed, Chinese is no text to them. The browser
 * then drops files with Chinese names, and a dialog does not open.
 */
export async function environmentToShow(): Promise<NodeJS.ProcessEnv> {
  const isAscii = process.platform === "linux" && (await readsOnlyAscii());
  return { ...process.env, LANGUAGE: "zh_CN", ...(isAscii && { LC_ALL: "C.UTF-8" }) };
}

/** Whether the locale is installed, only a program of the system can say. */
async function readsOnlyAscii(): Promise<boolean> {
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  if (["C", "POSIX"].includes(LC_ALL || LC_CTYPE || LANG || "C")) return true;
  return runProcess("locale", ["charmap"], { timeoutMs: 2_000 }).then(
    ({ stdout }) => stdout.startsWith("ANSI_X3.4"),
    () => false,
  );
}
