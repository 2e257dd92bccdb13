/** What models are told about their work before anybody speaks. */
import { randomUUID } from "node:crypto";
import { createJsonDocument } from "@riziro/storage/files";
import type { SystemPrompt, SystemPromptConfig } from "@riziro/shared/messages";
import { builtinPrompt, initialPromptConfig, withoutPrompt, withPrompt } from "@riziro/shared/system-prompts";
import type { MergeContext } from "../../../application/backup";

type PromptText = Pick<SystemPrompt, "name" | "content">;

export interface SystemPrompts {
  read(): SystemPromptConfig;
  create(text: PromptText): SystemPrompt;
  update(id: string, changes: Partial<PromptText>): SystemPrompt;
  remove(id: string): void;
  setDefault(id: string): void;
  setAppendsDateTimeAndUserName(isOn: boolean): void;
  /** Takes in what is not here yet of another computer's file. */
  merge(packed: unknown, context: Pick<MergeContext, "keepOwn">): boolean;
}

export function createSystemPrompts({ path, changed }: { path: string; changed(): void }): SystemPrompts {
  // What `parseConfig` throws on is not used: reading then yields the initial config.
  const document = createJsonDocument({ path, initial: () => initialPromptConfig, parse: parseConfig });

  function read(): SystemPromptConfig {
    const { state, value } = document.read();
    if (state === "damaged") console.error("[系统提示词] 读取配置失败:", path);
    return value;
  }

  // Each change goes through here, so `changed` is called after the document has been written, and
  // not when writing throws.
  function write(config: SystemPromptConfig): void {
    document.write(config);
    changed();
  }

  return {
    read,
    create(text) {
      // `checkedText` hands on nothing but name and content, so a page cannot choose the id or
      // pass a prompt off as built-in.
      const prompt = { id: randomUUID(), ...checkedText(text), isBuiltin: false, updatedAt: Date.now() };
      write(withPrompt(read(), prompt));
      return prompt;
    },
    update(id, changes) {
      const config = read();
      const former = promptIn(config, id);
      if (former.isBuiltin) throw new Error("内置提示词不可编辑");
      // Only a missing field keeps its former value. An empty string is a change: `{ content: ""
      // }` clears the content and leaves the name.
      const text = checkedText({ name: changes?.name ?? former.name, content: changes?.content ?? former.content });
      const prompt = { ...former, ...text, updatedAt: Date.now() };
      write(withPrompt(config, prompt));
      console.info(`[系统提示词] 已更新: ${prompt.name} (${id})`);
      return prompt;
    },
    remove(id) {
      const config = read();
      const { name, isBuiltin } = promptIn(config, id);
      if (isBuiltin) throw new Error("内置提示词不可删除");
      write(withoutPrompt(config, id));
      console.info(`[系统提示词] 已删除: ${name} (${id})`);
    },
    setDefault(id) {
      const config = read();
      // Looked up first, so an unknown id throws before anything is written.
      write({ ...config, defaultPromptId: promptIn(config, id).id });
    },
    merge(packed, { keepOwn }) {
      // A packed file of the wrong shape throws here, before the own config is touched.
      const foreign = parseConfig(packed);
      const config = read();
      keepOwn(config.prompts, foreign.prompts);
      // Both sides contain the built-in prompt under the same id, so it is never a newcomer.
      const known = new Set(config.prompts.map(({ id }) => id));
      const newcomers = foreign.prompts.filter(({ id }) => !known.has(id));
      // Whoever has switched it off does not want their name sent to models.
      const appendDateTimeAndUserName = config.appendDateTimeAndUserName && foreign.appendDateTimeAndUserName;
      // True only if it is on here and off there. Once merged it is off here as well, so the same
      // file merged again changes nothing.
      const isSwitchedOff = appendDateTimeAndUserName !== config.appendDateTimeAndUserName;
      if (newcomers.length === 0 && !isSwitchedOff) return false;
      // The built-in prompt as default counts as no choice, and then the other file's default is
      // taken. Its id is sure to be found, since each foreign prompt is either known here or among
      // the newcomers.
      const hasChosen = config.defaultPromptId !== builtinPrompt.id;
      write({
        ...config,
        appendDateTimeAndUserName,
        prompts: [...config.prompts, ...newcomers],
        defaultPromptId: hasChosen ? config.defaultPromptId : foreign.defaultPromptId,
      });
      return true;
    },
    setAppendsDateTimeAndUserName: (isOn) => write({ ...read(), appendDateTimeAndUserName: isOn }),
  };
}

/**
 * Gives the prompt or throws, so callers need not deal with a missing one.
 */
function promptIn({ prompts }: SystemPromptConfig, id: string): SystemPrompt {
  const prompt = prompts.find((each) => each.id === id);
  if (!prompt) throw new Error(`提示词不存在: ${id}`);
  return prompt;
}

/** Stored as it is, even blank: it is saved while somebody is still typing. */
function checkedText(text: PromptText): PromptText {
  // Pages may send nothing at all; that ends in the error below instead of a failed destructuring.
  const { name, content } = text ?? {};
  if (typeof name !== "string" || typeof content !== "string") throw new Error("提示词的名称和内容必须是文字");
  return { name, content };
}

/** The built-in prompt is always the one of this version. Fields of other versions stay. */
function parseConfig(stored: unknown): SystemPromptConfig {
  // The cast checks nothing. Wrong shapes throw further down: `[]` has no `prompts` to filter, and
  // a `null` among the prompts cannot be destructured.
  const config = stored as SystemPromptConfig;
  const own = config.prompts
    .filter(({ id }) => id !== builtinPrompt.id)
    .map((prompt) => {
      if (typeof prompt.id !== "string") throw new Error("提示词没有 id");
      return { ...prompt, ...checkedText(prompt), isBuiltin: false };
    });
  // A default that names no stored prompt falls back to the built-in one, and a missing append
  // setting counts as on.
  return {
    ...config,
    prompts: [builtinPrompt, ...own],
    defaultPromptId: own.find(({ id }) => id === config.defaultPromptId)?.id ?? builtinPrompt.id,
    appendDateTimeAndUserName: config.appendDateTimeAndUserName !== false,
  };
}
