/*
 * Turns the record of an interrupted file restore into a message: of 12 restored or deleted paths
 * it lists ten and counts 2 more.
 */
import type { ShadowRestoreRecord } from "@riziro/session-store/shadow-git";

const LISTED = 10;

export function describeInterruptedRestore({ outcomes }: ShadowRestoreRecord): string {
  const paths = outcomes.filter(({ action }) => action === "restore" || action === "delete").map(({ path }) => path);
  return [
    "Riziro 在回退文件的过程中退出了。下面每个文件要么已经回退，要么还是回退前的样子，没有写到一半的文件。再回退一次即可完成。",
    "",
    ...paths.slice(0, LISTED),
    ...(paths.length > LISTED ? [`…另有 ${paths.length - LISTED} 个文件`] : []),
  ].join("\n");
}
