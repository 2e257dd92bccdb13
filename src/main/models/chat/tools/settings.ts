import { isDeepStrictEqual } from "node:util";
import { asText, isRecord } from "@riziro/shared";
import { createJsonDocument, DocumentRefusal } from "@riziro/storage/files";
import { isEncryptedToken, type SecretBox } from "@riziro/storage/secrets";
import type { ChatToolMeta } from "@riziro/shared/messages";
import { withoutSecretFields } from "@riziro/shared/secrets";
import { isCustomTool } from "./custom-tool";
import type { HttpConfig } from "./http-tool";
import { movedPictureCredentials } from "./picture-settings";

/** What this version cannot use stays in the file as it is. */
interface StoredSettings {
  toolStates: Record<string, { enabled?: unknown } | null>;
  toolCredentials: Record<string, Record<string, unknown> | null>;
  customTools: unknown[];
}

/** The settings at one moment. Secrets are decrypted only when asked for, so one that is lost hinders nothing else. */
export interface ToolSettings {
  isEnabled(toolId: string): boolean;
  hasCredential(toolId: string, name: string): boolean;
  /** In clear, and blank when there is none. */
  credential(toolId: string, name: string): string;
  /** With their headers as they are stored. */
  readonly customTools: readonly ChatToolMeta[];
  inClear(config: HttpConfig): HttpConfig;
}

interface ToolSettingsStore {
  /** From the file each time, so that a change by hand counts from the next question on. */
  read(): ToolSettings;
  setEnabled(toolId: string, enabled: boolean): void;
  /** Credentials that are not named stay. */
  saveCredentials(toolId: string, credentials: Record<string, string>): void;
  addCustomTool(tool: ChatToolMeta): void;
  removeCustomTool(toolId: string): void;
  /** Takes in what is not here yet of another computer's file. Foreign tools wait until they are switched on. */
  merge(packed: unknown): boolean;
}

/** Fields that stand among the credentials and are no secrets. */
const OPEN_FIELD = /^(provider|mode)$|(baseUrl|model)$/i;

export function createToolSettings({ path, secrets }: { path: string; secrets: SecretBox }): ToolSettingsStore {
  // People write their own tools into this file: a typo is theirs to mend, not ours to take back.
  const document = createJsonDocument({
    path,
    initial: () => parseSettings({}),
    parse: parseSettings,
    refusesDamaged: true,
  });
  const encrypted = (value: string) => (isEncryptedToken(value) ? value : secrets.encryptToken(value));
  const decrypted = (value: string) => (isEncryptedToken(value) ? secrets.decryptToken(value) : value);

  function readStored(): StoredSettings {
    try {
      return document.read().value;
    } catch (error) {
      if (!(error instanceof DocumentRefusal)) throw error;
      // Only the place: the parser's own words quote the text, in which a key may stand.
      const line = /\(line (\d+) column/.exec(String(error.cause))?.[1];
      console.error("[Chat 工具配置] 读取失败:", path);
      // eslint-disable-next-line preserve-caught-error
      throw new Error(`工具配置文件${line ? `第 ${line} 行附近` : "的格式"}有误，改正之前 Chat 工具不可用：${path}`);
    }
  }

  /** Every secret is encrypted on the way, also one that somebody wrote into the file by hand. */
  function change(form: (settings: StoredSettings) => Partial<StoredSettings>): void {
    const before = readStored();
    const settings = { ...before, ...form(before) };
    const toolCredentials = mapValues(settings.toolCredentials, (credentials) =>
      isRecord(credentials)
        ? mapValues(credentials, (value, name) =>
            typeof value === "string" && !OPEN_FIELD.test(name) ? encrypted(value) : value,
          )
        : credentials,
    );
    const customTools = settings.customTools.map((tool) =>
      isCustomTool(tool) && tool.httpConfig ? { ...tool, httpConfig: withHeaders(tool.httpConfig, encrypted) } : tool,
    );
    const dropsSecret =
      JSON.stringify([toolCredentials, customTools]) !== JSON.stringify([before.toolCredentials, before.customTools]);
    document.write({ ...settings, toolCredentials, customTools }, { dropsSecret });
  }

  /** An older form is replaced at once, since it can hold a key in clear. */
  function readCurrent(): StoredSettings {
    const settings = readStored();
    const moved = movedPictureCredentials(settings.toolCredentials["gpt-image"]);
    if (!moved) return settings;
    const toolCredentials = { ...settings.toolCredentials, "gpt-image": moved };
    try {
      change(() => ({ toolCredentials }));
    } catch (error) {
      console.warn("[Chat 工具配置] 旧的图片设置没能改写:", (error as Error).message);
    }
    return { ...settings, toolCredentials };
  }

  return {
    read() {
      const { toolStates, toolCredentials, customTools } = readCurrent();
      const stored = (toolId: string, name: string) => asText(toolCredentials[toolId]?.[name]);
      const usable = customTools.filter(isCustomTool);
      return {
        isEnabled: (toolId) => toolStates[toolId]?.enabled === true,
        hasCredential: (toolId, name) => stored(toolId, name) !== "",
        credential: (toolId, name) => decrypted(stored(toolId, name)),
        // Providers refuse a request in which two tools have one name.
        customTools: usable.filter((tool) => usable.find(({ id }) => id === tool.id) === tool),
        inClear: (config) => withHeaders(config, decrypted),
      };
    },
    setEnabled: (toolId, enabled) =>
      change(({ toolStates }) => ({ toolStates: { ...toolStates, [toolId]: { enabled } } })),
    saveCredentials: (toolId, credentials) =>
      change(({ toolCredentials: all }) => ({
        toolCredentials: { ...all, [toolId]: { ...all[toolId], ...credentials } },
      })),
    addCustomTool: (tool) => change(({ customTools }) => ({ customTools: [...customTools, tool] })),
    removeCustomTool: (toolId) =>
      change(({ customTools, toolStates: { [toolId]: _, ...toolStates }, toolCredentials: all }) => {
        const { [toolId]: __, ...toolCredentials } = all;
        const others = customTools.filter((tool) => !isRecord(tool) || tool["id"] !== toolId);
        return { customTools: others, toolStates, toolCredentials };
      }),
    merge(packed) {
      const foreign = parseSettings(packed);
      const { toolStates, toolCredentials, customTools } = readCurrent();
      const known = new Set(customTools.map((tool) => isRecord(tool) && tool["id"]));
      const tools = foreign.customTools.filter((tool) => isCustomTool(tool) && !known.has(tool.id)) as ChatToolMeta[];
      const credentials = Object.entries(foreign.toolCredentials).filter(
        ([id, given]) => hasSecret(given) && !hasSecret(toolCredentials[id]),
      );
      const off = tools.map(({ id }) => [id, { enabled: false }]);
      const states = [...Object.entries(foreign.toolStates), ...off].filter(([id]) => !((id as string) in toolStates));
      const completed = customTools.map((own) => {
        const same = isCustomTool(own) && foreign.customTools.find((one) => isCustomTool(one) && one.id === own.id);
        return same ? withMissingKeys(own, same as ChatToolMeta) : own;
      });
      const gotKeys = completed.filter((tool, index) => tool !== customTools[index]) as ChatToolMeta[];
      if (tools.length + credentials.length + states.length + gotKeys.length === 0) return false;
      change(() => ({
        toolStates: {
          ...toolStates,
          ...(Object.fromEntries(states) as StoredSettings["toolStates"]),
          ...Object.fromEntries(gotKeys.map(({ id }) => [id, { enabled: false }])),
        },
        toolCredentials: { ...toolCredentials, ...Object.fromEntries(credentials) },
        customTools: [...completed, ...tools],
      }));
      return true;
    },
  };
}

/** For a tool that has come without its keys before. One that asks elsewhere gets none of them. */
function withMissingKeys(own: ChatToolMeta, { httpConfig: given }: ChatToolMeta): ChatToolMeta {
  const { httpConfig } = own;
  if (!httpConfig || !given || withoutSecretFields(httpConfig.urlTemplate) !== withoutSecretFields(given.urlTemplate)) {
    return own;
  }
  const textOf = (here: string, there = "") => (here === withoutSecretFields(there) ? there : here);
  const { urlTemplate, bodyTemplate, headers } = httpConfig;
  const completed = {
    ...httpConfig,
    urlTemplate: textOf(urlTemplate, given.urlTemplate),
    ...(bodyTemplate && { bodyTemplate: textOf(bodyTemplate, given.bodyTemplate) }),
    ...(headers && { headers: mapValues(headers, (value, name) => value || (given.headers?.[name] ?? "")) }),
  };
  return isDeepStrictEqual(completed, httpConfig) ? own : { ...own, httpConfig: completed };
}

/** An address alone would get the key that the person enters here one day. */
const hasSecret = (credentials: unknown): boolean =>
  isRecord(credentials) && Object.entries(credentials).some(([name, value]) => value !== "" && !OPEN_FIELD.test(name));

function parseSettings(stored: unknown): StoredSettings {
  if (!isRecord(stored)) throw new Error("不是工具设置");
  const { toolStates = {}, toolCredentials = {}, customTools = [] } = stored;
  if (!isRecord(toolStates) || !isRecord(toolCredentials) || !Array.isArray(customTools))
    throw new Error("不是工具设置");
  return { ...stored, toolStates, toolCredentials, customTools } as StoredSettings;
}

const withHeaders = (config: HttpConfig, turn: (value: string) => string): HttpConfig =>
  config.headers ? { ...config, headers: mapValues(config.headers, turn) } : config;

function mapValues<Value>(record: Record<string, Value>, turn: (value: Value, name: string) => Value) {
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, turn(value, name)]));
}
