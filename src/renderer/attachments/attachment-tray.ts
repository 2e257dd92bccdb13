import type { ChatAttachment } from "@riziro/shared/conversations";
import { useSyncExternalStore } from "react";
import { failureText } from "../lib/failure-text";
import { sayAloud } from "../lib/say-aloud";
import { toast } from "../lib/toast";
import type { FileKeeper } from "./file-keeper";
import { isLarge, refusalText, uniqueName, upload, type Refusal } from "./upload";

export interface TrayEntry {
  key: string;
  filename: string;
  /** Absent until the keeper has the file. */
  attachment?: ChatAttachment;
  /** Why a model will get nothing of its content. */
  problem?: string;
}

/**
 * The files of a question that is being written. Each goes to its keeper as soon as it is added, so that a draft holds
 * only names, a send waits for nothing, and what no model can read is known before the question is asked.
 */
export interface AttachmentTray {
  entries(): readonly TrayEntry[];
  subscribe(listener: () => void): () => void;
  /** What is left out is told, once for each reason. `onFolder` learns where each folder lies that was taken. */
  add(files: readonly File[], folders?: readonly File[], onFolder?: (path: string) => void): void;
  addText(text: string): void;
  remove(key: string): void;
  /** Changes the list and no file. */
  update(change: (entries: readonly TrayEntry[]) => readonly TrayEntry[]): void;
  /** Undefined when nothing is on its way to the keeper; otherwise it tells whether all of that arrived. */
  arrival(): Promise<boolean> | undefined;
}

export function createAttachmentTray(keeper: FileKeeper, initial: readonly TrayEntry[]): AttachmentTray {
  let entries = initial;
  let arrival: Promise<boolean> | undefined;
  const listeners = new Set<() => void>();

  const update: AttachmentTray["update"] = (change) => {
    entries = change(entries);
    for (const listener of listeners) listener();
  };
  const find = (key: string) => entries.find((entry) => entry.key === key);
  const drop = (key: string) => update((all) => all.filter((entry) => entry.key !== key));
  const amend = (key: string, changes: Partial<TrayEntry>) =>
    update((all) => all.map((entry) => (entry.key === key ? { ...entry, ...changes } : entry)));

  function tell(refusal: Refusal, names: readonly string[]): void {
    if (names.length > 0) toast[refusal === "unreadable" ? "warning" : "error"](refusalText(refusal, names, keeper));
  }

  function deleteFile(attachment: ChatAttachment): void {
    removed.add(attachment);
    keeper.delete(attachment).catch((error: unknown) => console.warn("[附件] 删除失败:", error));
  }

  /** One after another: a file is in memory several times over while it travels. */
  async function save(batch: readonly { key: string; file: File }[]): Promise<boolean> {
    const refused = new Map<Refusal, string[]>();
    const referred: string[] = [];
    const taken: string[] = [];
    for (const { key, file } of batch) {
      if (!find(key)) continue;
      const outcome = await upload(keeper, file);
      if (typeof outcome === "string") {
        refused.set(outcome, [...(refused.get(outcome) ?? []), file.name]);
        drop(key);
      } else if (find(key)) {
        const others = keeper.forAgent ? attachmentsIn(entries).map(({ filename }) => filename) : [];
        outcome.filename = uniqueName(outcome.filename, others);
        amend(key, { attachment: outcome, filename: outcome.filename });
        (isLarge(file) ? referred : taken).push(outcome.filename);
        void tryReading(key, outcome);
      } else {
        deleteFile(outcome);
      }
    }
    if (taken.length > 0) sayAloud(`已附加：${taken.join("、")}`);
    if (referred.length > 0) toast.success(`已将大文件作为附加文件引用：${referred.join("、")}`);
    for (const [refusal, names] of refused) tell(refusal, names);
    return refused.size === 0;
  }

  async function attachFolders(folders: readonly File[], onFolder?: (path: string) => void): Promise<boolean> {
    const refused: File[] = [];
    let isWhole = true;
    for (const folder of folders) {
      try {
        const path = await keeper.forAgent?.takeFolder(folder);
        if (path) onFolder?.(path);
        else refused.push(folder);
      } catch (error) {
        console.error("[AgentView] 拖拽附加文件夹失败:", error);
        toast.error(`文件夹「${folder.name}」没能附加`, { description: failureText(error) });
        isWhole = false;
      }
    }
    tell("folder", refused.map(attachedName));
    return isWhole && refused.length === 0;
  }

  async function tryReading(key: string, attachment: ChatAttachment): Promise<void> {
    const problem = await keeper.problemOf?.(attachment);
    if (!problem || removed.has(attachment)) return;
    amend(key, { problem });
    toast.warning(`模型读不到「${attachment.filename}」的内容`, { description: problem });
  }

  const add: AttachmentTray["add"] = (files, folders = [], onFolder) => {
    const batch = files.map((file) => ({
      key: crypto.randomUUID(),
      file: file.name ? file : new File([file], attachedName(file), { type: file.type }),
    }));
    update((all) => [...all, ...batch.map(({ key, file }) => ({ key, filename: file.name }))]);
    const saving = Promise.resolve(arrival ?? true).then(async (wasWhole) =>
      [wasWhole, await attachFolders(folders, onFolder), await save(batch)].every(Boolean),
    );
    arrival = saving;
    void saving.then(() => arrival === saving && (arrival = undefined));
  };

  return {
    entries: () => entries,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    add,
    addText: (text) => add([new File([text], `粘贴文本-${Date.now()}.txt`, { type: "text/plain" })]),
    remove(key) {
      const attachment = find(key)?.attachment;
      drop(key);
      if (attachment) deleteFile(attachment);
    },
    update,
    arrival: () => arrival,
  };
}

export const useTrayEntries = (tray: AttachmentTray) => useSyncExternalStore(tray.subscribe, tray.entries);

export const attachmentsIn = (entries: readonly TrayEntry[]): ChatAttachment[] =>
  entries.flatMap(({ attachment, problem }) => (attachment ? { ...attachment, ...(problem && { problem }) } : []));

export const entryOf = (attachment: ChatAttachment): TrayEntry => ({
  key: attachment.localPath,
  filename: attachment.filename,
  attachment,
  ...(attachment.problem && { problem: attachment.problem }),
});

const attachedName = (file: File) => file.name || `粘贴附件-${Date.now()}`;

const removed = new WeakSet<ChatAttachment>();
