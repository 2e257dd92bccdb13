import { useSetAtom, useStore } from "jotai";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { aloud } from "../../lib/aloud";
import { failureText } from "../../lib/failure-text";
import { withLineEndsOf } from "../../lib/line-ends";
import { mergeTexts } from "../../lib/merge-texts";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { useHostData } from "../../lib/use-host-data";
import { leaveEditsAtom, markCore } from "../../state";
import { isAtOrBelow, parentOf, pathIn, readUnlessGone } from "./text-folder";
import type { EntryType, TextFileEntry, TextFolder } from "./text-folder";

export interface OpenTextFile {
  path: string;
  isText: boolean;
  size: number;
  /** As it was last read or saved. */
  stored: string;
  /** As it stands in the editor. */
  text: string;
  mode: "preview" | "edit";
  /** By the person, since it was opened. */
  isSaved?: true;
}

export type TextFiles = ReturnType<typeof useTextFiles>;

/**
 * The files of one folder and the one that is open. `folder` must stay the same object; for another folder, give the
 * component that calls this another key.
 */
export function useTextFiles(folder: TextFolder, openAtFirst?: string) {
  const { value: tree, failure, reload: reloadTree } = useHostData("文件列表", folder.list, ...(folder.asks ?? []));
  const [file, setFile] = useState<OpenTextFile | null>(null);
  const [isInConflict, setIsInConflict] = useState(false);
  const newestRead = useRef(0);
  const store = useStore();
  const leave = useSetAtom(leaveEditsAtom);
  const isDirty = file !== null && file.text !== file.stored;

  async function show(path: string, mode: OpenTextFile["mode"]): Promise<void> {
    const current = ++newestRead.current;
    const found = await readFile(folder, path, mode);
    if (found && current === newestRead.current) setFile(found);
  }

  function open(path: string, mode: OpenTextFile["mode"] = "preview"): void {
    if (path === file?.path) return;
    leave(() => void show(path, mode), "当前文件有未保存修改，确定切换文件吗？");
  }

  useEffect(() => {
    let isWanted = openAtFirst !== undefined;
    if (openAtFirst) {
      void readFile(folder, openAtFirst, "preview").then((found) => isWanted && setFile((now) => now ?? found));
    }
    return () => void (isWanted = false);
  }, [folder, openAtFirst]);

  function close(): void {
    newestRead.current++;
    setFile(null);
  }

  /** Others may have changed the folder. What is being edited stays. */
  const readAgain = useEffectEvent(() => {
    if (!file || isDirty) return;
    void folder.read(file.path).then(
      ({ content = "", isText, size }) =>
        setFile((now) => {
          const isUntouched = now?.path === file.path && now.text === now.stored;
          return isUntouched ? { ...now, isText, size, stored: content, text: content } : now;
        }),
      () => {}, // It may have gone, and what shows is then all that is left of it.
    );
  });
  useEffect(() => readAgain(), [tree]);

  /** `mine` is what stood in the editor, where more than that is written. */
  async function write({ path, text }: OpenTextFile, basedOn?: string, mine = text): Promise<void> {
    await folder.write(path, text, basedOn);
    setIsInConflict(false);
    const saved = { stored: text, size: new Blob([text]).size, isSaved: true as const };
    setFile((now) => {
      if (now?.path !== path) return now;
      // Whoever went on writing meanwhile has changed the text that is saved now.
      const next = mergeTexts(mine, now.text, text);
      return next === undefined ? { ...now, stored: mine } : { ...now, ...saved, text: next };
    });
    reloadTree();
  }

  /** An agent may have written the file since it was opened. Nobody's text is overwritten without a question. */
  async function save(): Promise<boolean> {
    if (!file || !isDirty) return true;
    const isSameCore = markCore(store);
    const found = await readUnlessGone(folder, file.path);
    // Another machine may have a file of this name too.
    if (!isSameCore()) throw new Error("Core 已切换，修改没有保存");
    // Not on `stored`: another line end at the end is no other text, and would be refused for ever.
    const basedOn = found && (found.content ?? "");
    if (basedOn === undefined || [file.stored, file.text].some((known) => isSameText(known, basedOn))) {
      await write(file, basedOn);
      return true;
    }
    const merged = mergeTexts(file.stored, file.text, basedOn);
    if (merged === undefined) setIsInConflict(true);
    else await write({ ...file, text: merged }, basedOn, file.text);
    return merged !== undefined;
  }
  const saving = useAction("保存失败", async () => void (await save()));
  const overwriting = useAction("保存失败", async () => {
    if (file) await write(file);
  });

  async function create(parent: string, name: string, type: EntryType): Promise<boolean> {
    const { onlyEnding = "" } = folder;
    const isComplete = type === "directory" || name.toLowerCase().endsWith(onlyEnding);
    const path = pathIn(parent, isComplete ? name : name + onlyEnding);
    if (!(await aloud("创建失败", folder.create!(path, type)))) return false;
    toast.success(`已创建${type === "directory" ? "目录" : "文件"}: ${name}`);
    reloadTree();
    if (type === "file") open(path, "edit");
    return true;
  }

  async function rename(entry: TextFileEntry, name: string): Promise<boolean> {
    const from = entry.relativePath;
    const to = pathIn(parentOf(from), name);
    if (!(await aloud("重命名失败", folder.rename!(from, to)))) return false;
    toast.success("已重命名");
    setFile((now) => now && (isAtOrBelow(now.path, from) ? { ...now, path: to + now.path.slice(from.length) } : now));
    reloadTree();
    return true;
  }

  async function remove(path: string): Promise<void> {
    await folder.remove!(path);
    toast.success("已删除");
    if (file && isAtOrBelow(file.path, path)) {
      close();
      if (openAtFirst) void show(openAtFirst, "preview");
    }
    reloadTree();
  }

  return {
    folder,
    tree,
    failure,
    file,
    isDirty,
    isSaving: saving.isBusy || overwriting.isBusy,
    /** The file has changed on disk since it was read. */
    isInConflict,
    open,
    close,
    reload: reloadTree,
    save,
    saveAloud: saving.run,
    overwrite: overwriting.run,
    /** Gives up the edits for what is on disk. */
    async revert(): Promise<void> {
      if (file) await show(file.path, file.mode);
      setIsInConflict(false);
    },
    keepEditing: () => setIsInConflict(false),
    edit: (text: string) => setFile((now) => now && { ...now, text: withLineEndsOf(now.stored, text) }),
    setMode: (mode: OpenTextFile["mode"]) => setFile((now) => now && { ...now, mode }),
    create,
    rename,
    remove,
  };
}

async function readFile(folder: TextFolder, path: string, mode: OpenTextFile["mode"]): Promise<OpenTextFile | null> {
  try {
    const { content = "", isText, size } = await folder.read(path);
    return { path, isText, size, stored: content, text: content, mode };
  } catch (error) {
    toast.error(`读取文件失败：${failureText(error)}`);
    return null;
  }
}

/** Some folders end every text with a line end. */
const isSameText = (known: string, found = "") => known.trimEnd() === found.trimEnd();
