import type { SystemPrompt, SystemPromptConfig } from "@riziro/shared/messages";
import { builtinPrompt, initialPromptConfig } from "@riziro/shared/system-prompts";
import { atom } from "jotai";
import { onCatalogChanged } from "../catalog-changes";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { followHost } from "../../lib/follow-host";
import type { Store } from "..";

export type PromptEdit = Partial<Pick<SystemPrompt, "name" | "content">>;

/** As the host has it. It is loaded when the window opens, so that hardly any question waits for it. */
export const storedPromptConfigAtom = atom(initialPromptConfig);
export const promptConfigFailureAtom = atom<string | null>(null);
/** Why only the built-in prompt is known: the person's own were never read. */
export const missingPromptsAtom = atom((get) =>
  get(storedPromptConfigAtom) === initialPromptConfig ? get(promptConfigFailureAtom) : null,
);
/** Also when they cannot be read. */
export const arePromptsReadAtom = atom(
  (get) => get(storedPromptConfigAtom) !== initialPromptConfig || get(promptConfigFailureAtom) !== null,
);
/** Raise it to read the prompts anew. */
export const promptRefreshTriggerAtom = atom(0);

/** What has been typed and is not known to be stored, by the prompt's id. */
export const unsavedPromptEditsAtom = atom<ReadonlyMap<string, PromptEdit>>(new Map());

/** What is shown and sent. What has been typed lies on top, so no answer of the host can undo it. */
export const systemPromptConfigAtom = atom((get): SystemPromptConfig => {
  const config = get(storedPromptConfigAtom);
  const edits = get(unsavedPromptEditsAtom);
  return { ...config, prompts: config.prompts.map((prompt) => ({ ...prompt, ...edits.get(prompt.id) })) };
});

export const chosenPrompt = ({ prompts, defaultPromptId }: SystemPromptConfig, choice: string): SystemPrompt =>
  prompts.find(({ id }) => id === (choice || defaultPromptId)) ?? builtinPrompt;

export const promptName = ({ name }: SystemPrompt): string => name.trim() || "未命名提示词";

export function followPromptConfig(store: Store): () => void {
  return followHost<SystemPromptConfig>({
    name: "系统提示词",
    load: desktopAPI.getSystemPromptConfig,
    subscribe(_, reload) {
      const releases = [onCatalogChanged("system-prompts", reload), store.sub(promptRefreshTriggerAtom, reload)];
      return () => releases.forEach((release) => release());
    },
    take(config) {
      store.set(storedPromptConfigAtom, config);
      store.set(promptConfigFailureAtom, null);
    },
    failed(error) {
      console.error("[系统提示词] 加载失败:", error);
      store.set(promptConfigFailureAtom, failureText(error));
    },
  });
}
