/**
 * What people have changed in previewed files and not saved. It lies in the browser's database, so it outlasts tab,
 * window and program, and is there when the file is opened again.
 */
import { createStore, del, entries, get, set } from "idb-keyval";
import { toast } from "sonner";
import { nameOf } from "../../lib/paths";

export interface TextDraft {
  /** The file as it was when somebody began to change it. */
  readonly basedOn: string;
  readonly text: string;
  /** The person knows that it waits. */
  readonly isTold?: true;
}

/** A long text is not written with every letter. */
const GATHERING_MS = 300;

const database = createStore("preview-drafts", "drafts");
const drafts = new Map<string, TextDraft>();
const waiting = new Map<string, number>();
const write = (path: string) => {
  clearTimeout(waiting.get(path));
  waiting.delete(path);
  const draft = drafts.get(path);
  (draft ? set(path, draft, database) : del(path, database)).catch((error: unknown) => {
    console.error("[文件预览] 保存草稿失败:", error);
    toast.error("未保存的修改没能留底，退出后会丢失", { id: "preview-drafts" });
  });
};
window.addEventListener("riziro:closing", () => {
  for (const path of waiting.keys()) write(path);
});

export const draftOf = (path: string): TextDraft | undefined => drafts.get(path);

/** Of an earlier window or start. */
export async function findDraft(path: string): Promise<TextDraft | undefined> {
  const stored = await get<TextDraft>(path, database);
  if (stored && !drafts.has(path) && !waiting.has(path)) drafts.set(path, stored);
  return drafts.get(path);
}

export function keepDraft(path: string, draft: TextDraft | undefined): void {
  if (draft) drafts.set(path, draft);
  else drafts.delete(path);
  clearTimeout(waiting.get(path));
  waiting.set(
    path,
    window.setTimeout(() => write(path), GATHERING_MS),
  );
}

/** For files whose previews have been closed: nothing is lost, and nothing is in the file either. */
export function tellOfDrafts(paths: readonly string[]): void {
  const told = paths.filter((path) => drafts.has(path));
  if (told.length === 0) return;
  toast.info(`“${told.map(nameOf).join("”、“")}”的修改还没保存`, {
    description: "已经留着，再打开这个文件就能接着改。",
  });
  for (const path of told) keepDraft(path, { ...drafts.get(path)!, isTold: true });
}

/** Previews do not come back with a new start, so nothing else would remind of them. */
export async function tellOfEarlierDrafts(): Promise<void> {
  const stored = await entries<string, TextDraft>(database);
  const untold = stored.filter(([path, draft]) => !draft.isTold && !drafts.has(path));
  for (const [path, draft] of untold) drafts.set(path, draft);
  tellOfDrafts(untold.map(([path]) => path));
}
