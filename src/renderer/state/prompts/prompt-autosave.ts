import { withoutPrompt, withPrompt } from "@riziro/shared/system-prompts";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { mergeTexts } from "../../lib/merge-texts";
import { toast } from "../../lib/toast";
import type { Store } from "..";
import { storedPromptConfigAtom, unsavedPromptEditsAtom, type PromptEdit } from "./prompt-state";

/** Saved after a pause in the typing, and at the latest after the longer time. */
const PAUSE_MS = 500;
const LONGEST_WAIT_MS = 3_000;

const hasFailedAtom = atom(false);
export const promptSaveStateAtom = atom((get) =>
  get(unsavedPromptEditsAtom).size === 0 ? "saved" : get(hasFailedAtom) ? "error" : "pending",
);

interface PromptAutosave {
  /** Shows at once, and is saved soon. */
  edit(id: string, edit: PromptEdit): void;
  /** Saves what waits. A failure is shown and passed on; the edits go on waiting. */
  flush(): Promise<void>;
  /** Saves first, so that no save follows the deletion. */
  remove(id: string): Promise<void>;
}

const autosaves = new WeakMap<Store, PromptAutosave>();

/** Each window has one autosave. It outlives the sidebar, and so does what was typed there. */
export function getPromptAutosave(store: Store): PromptAutosave {
  let autosave = autosaves.get(store);
  if (!autosave) autosaves.set(store, (autosave = createPromptAutosave(store)));
  return autosave;
}

/** Returns the end of it. */
export function savePromptsWhenClosing(store: Store): () => void {
  function closing(): void {
    // Sent before this returns, without waiting for a save under way: the host has it before the window is gone.
    for (const [id, edit] of store.get(unsavedPromptEditsAtom)) desktopAPI.updateSystemPrompt(id, edit).catch(() => {});
  }
  window.addEventListener("riziro:closing", closing);
  return () => window.removeEventListener("riziro:closing", closing);
}

function createPromptAutosave(store: Store): PromptAutosave {
  const removing = new Set<string>();
  /** The texts that the edits were made in. Another window may save a newer one meanwhile. */
  const edited = new Map<string, string>();
  let pause: number | undefined;
  let longestWait: number | undefined;
  let run: Promise<void> | undefined;

  const storedPrompt = (id: string) =>
    store.get(storedPromptConfigAtom).prompts.find((prompt) => prompt.id === id && !prompt.isBuiltin);
  const isEditable = (id: string) => storedPrompt(id) !== undefined;

  function withOthersChanges(id: string, edit: PromptEdit): PromptEdit {
    const theirs = storedPrompt(id)!.content;
    const base = edited.get(id) ?? theirs;
    if (edit.content === undefined || theirs === base) return edit;
    return { ...edit, content: mergeTexts(base, edit.content, theirs) ?? edit.content };
  }

  async function save(id: string, edit: PromptEdit): Promise<void> {
    // Another window may have deleted it; then there is nothing to save to.
    if (isEditable(id)) {
      const prompt = await desktopAPI.updateSystemPrompt(id, withOthersChanges(id, edit));
      store.set(storedPromptConfigAtom, (config) => withPrompt(config, prompt));
    }
    const edits = new Map(store.get(unsavedPromptEditsAtom));
    if (edits.get(id) !== edit) return void edited.set(id, edit.content ?? edited.get(id)!);
    edits.delete(id);
    edited.delete(id);
    store.set(unsavedPromptEditsAtom, edits);
  }

  /** One prompt that cannot be saved does not hold back the others. */
  async function saveAll(): Promise<void> {
    const failures = new Map<string, unknown>();
    const next = () => [...store.get(unsavedPromptEditsAtom)].find(([id]) => !failures.has(id));
    for (let waiting = next(); waiting; waiting = next()) {
      const [id, edit] = waiting;
      await save(id, edit).catch((error: unknown) => failures.set(id, error));
    }
    store.set(hasFailedAtom, failures.size > 0);
    if (failures.size === 0) return;
    const [error] = failures.values();
    toast.error("提示词保存失败，草稿已保留，请重试保存", { id: "prompt-save", description: failureText(error) });
    throw error;
  }

  function flush(): Promise<void> {
    clearTimeout(pause);
    clearTimeout(longestWait);
    longestWait = undefined;
    return (run ??= saveAll().finally(() => (run = undefined)));
  }
  const flushUnwatched = () => void flush().catch(() => {});

  return {
    edit(id, edit) {
      const stored = storedPrompt(id);
      if (removing.has(id) || !stored) return;
      if (!edited.has(id)) edited.set(id, stored.content);
      store.set(unsavedPromptEditsAtom, (edits) => new Map(edits).set(id, { ...edits.get(id), ...edit }));
      clearTimeout(pause);
      pause = window.setTimeout(flushUnwatched, PAUSE_MS);
      longestWait ??= window.setTimeout(flushUnwatched, LONGEST_WAIT_MS);
    },
    flush,
    async remove(id) {
      if (!isEditable(id)) throw new Error("无法删除该提示词");
      removing.add(id);
      try {
        await flush();
        await desktopAPI.deleteSystemPrompt(id);
        store.set(storedPromptConfigAtom, (config) => withoutPrompt(config, id));
      } finally {
        removing.delete(id);
      }
    },
  };
}
