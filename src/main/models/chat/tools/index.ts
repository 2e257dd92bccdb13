/**
 * What models can do in Chat mode, beside writing. The host runs the tools, and only those that the request offered. A
 * person's own one is an entry in `customTools` of `chat-tools.json`; `{{name}}` in its address or body stands for the
 * model's argument, escaped for that place.
 */
import type { ModelToolCall } from "@riziro/model-client";
import { isRecord } from "@riziro/shared";
import type { HttpClient } from "@riziro/desktop/network";
import type { SecretBox } from "@riziro/storage/secrets";
import type { ChatToolInfo, ChatToolMeta } from "@riziro/shared/messages";
import type { Pictures, PictureSettings } from "../../pictures";
import type { WebSearch } from "../../web-search";
import type { ChatToolPorts } from "../service";
import type { ToolOutcome } from "../service/turn";
import { recommendAgentMode, recommendationMeta } from "./agent-recommendation";
import { builtInTools } from "./built-in-tools";
import { checkedNewTool, isCustomToolId } from "./custom-tool";
import { generatePicture, pictureMeta, type PictureToolPorts } from "./generate-image";
import { defineHttpTool, runHttpTool } from "./http-tool";
import { formPictureCredentials, pictureAccountIn, pictureSettingsIn } from "./picture-settings";
import { checkedServiceAddress } from "./service-address";
import { createToolSettings, type ToolSettings } from "./settings";
import { webSearchMeta } from "./web-search";

export interface ChatTools extends ChatToolPorts {
  list(): ChatToolInfo[];
  setEnabled(toolId: string, enabled: boolean): void;
  /** What a page may know of a tool's credentials: never a key. */
  describeCredentials(toolId: string, provider?: string): Record<string, string>;
  saveCredentials(toolId: string, credentials: Record<string, string>): void;
  test(toolId: string): Promise<{ success: boolean; message: string }>;
  /** In clear, for the search service alone. */
  searchAccount(): { apiKey: string; baseUrl: string };
  /** In clear, for the picture service alone. */
  pictureAccount(): PictureSettings;
  /** Whether the person wants it, and has given what it takes. */
  canSearch(): boolean;
  canMakePictures(): boolean;
  create(tool: ChatToolMeta): void;
  /**
   * True when something new was taken in, false when there was nothing to take.
   */
  merge(packed: unknown): boolean;
  remove(toolId: string): void;
}

export interface ChatToolsPorts {
  path: string;
  secrets: SecretBox;
  http(): HttpClient;
  webSearch: Pick<WebSearch, "tavilySearch" | "test" | "publicAddress">;
  pictures: Pick<Pictures, "make" | "test" | "hasAccount" | "services">;
  attachments: PictureToolPorts["attachments"];
}

/**
 * Settings are not kept between calls: a method that needs them reads the file through `store`, so
 * an edit by hand or a switch in a window counts from the next call on.
 */
export function createChatTools(ports: ChatToolsPorts): ChatTools {
  const { webSearch, pictures } = ports;
  const store = createToolSettings(ports);

  // The store writes a switch or credentials under whatever id it is given, so an unknown one has
  // to be stopped before.
  function assertKnown(toolId: string): void {
    if (!toolsIn(store.read()).some(({ meta }) => meta.id === toolId)) throw new Error(`未知工具: ${toolId}`);
  }

  // Built-in tools come first and keep their own `meta` object, by which `isReady` and `offered`
  // recognise them. Custom ones are copies made by `shown`, so compare those by id, and go to
  // `settings.customTools` for their headers or body.
  function toolsIn(settings: ToolSettings): ChatToolInfo[] {
    const builtInAs = (meta: ChatToolMeta, available: boolean) => ({
      meta,
      available,
      enabled: settings.isEnabled(meta.id),
    });
    // In "official" mode the picture tool needs an account, in "byok" mode a stored key of the
    // chosen provider; a key makes no difference in the first.
    const picture = pictureSettingsIn(settings);
    return [
      builtInAs(webSearchMeta, settings.hasCredential(webSearchMeta.id, "apiKey")),
      builtInAs(recommendationMeta, true),
      builtInAs(pictureMeta, picture.mode === "official" ? pictures.hasAccount() : picture.hasApiKey),
      ...settings.customTools.map((tool) => builtInAs(shown(tool), true)),
    ];
  }

  const isReady = (wanted: ChatToolMeta) =>
    toolsIn(store.read()).some(({ meta, enabled, available }) => meta === wanted && enabled && available);

  // Finds the tool, checks that it may run, then runs it. Failures are thrown, and `run` turns
  // them into the result that the model reads.
  async function answer(
    call: ModelToolCall,
    { signal, toolIds, place }: Parameters<ChatToolPorts["run"]>[1],
  ): Promise<string | Omit<ToolOutcome, "toolCallId">> {
    const { name, arguments: args } = call;
    const settings = store.read();
    // Built-in names are looked up first, so a custom tool with the same id cannot take their
    // place. The built-in map has the meta as key and the definition as value.
    const tool =
      [...builtInTools].find(([, definition]) => definition.name === name)?.[0] ??
      settings.customTools.find(({ id }) => id === name);
    if (!tool && isCustomToolId(name)) throw new Error(`自定义工具未找到: ${name}`);
    if (!tool) {
      console.warn(`[Chat 工具执行器] 未知工具: ${name}`);
      throw new Error(`未知工具: ${name}`);
    }
    // A model can name a tool that it was not offered, and a page that it has read can talk it into that.
    if (!isChosen(tool, settings, toolIds)) throw new Error(`工具未启用: ${name}`);

    // A call that was stopped fails too, but gets no log entry. The text for the model is made
    // either way.
    const failure = (logged: string, told: string, error: unknown) => {
      const { message } = error as Error;
      if (!signal.aborted) console.error(logged, message);
      return new Error(told + message);
    };
    if (tool === recommendationMeta) return recommendAgentMode(args);
    if (tool === pictureMeta) return generatePicture(ports, call, place, signal);
    if (tool === webSearchMeta) {
      const { query } = args;
      if (typeof query !== "string" || query === "") throw new Error("搜索参数缺失: query");
      try {
        // Without `await` a rejection would pass by this `catch` and reach the model without the
        // prefix.
        return await webSearch.tavilySearch({ query, signal });
      } catch (error) {
        throw failure("[联网搜索] 执行失败:", "Search failed: ", error);
      }
    }
    if (!tool.httpConfig) throw new Error(`工具 ${name} 缺少 HTTP 配置`);
    try {
      // Headers are decrypted here, after the check above, and for this one tool alone.
      return await runHttpTool(ports.http(), settings.inClear(tool.httpConfig), args, signal);
    } catch (error) {
      throw failure(`[HTTP 工具] ${name} 执行失败:`, "HTTP 请求失败: ", error);
    }
  }

  return {
    offered(toolIds) {
      let settings: ToolSettings;
      try {
        settings = store.read();
      } catch (error) {
        // A request that names tools must not go on without them; with an empty list or none it
        // goes on with no tools.
        if (toolIds?.length) throw error;
        return { tools: [] }; // the window has told of the file, and nobody counts on a tool
      }
      const chosen = toolsIn(settings)
        .filter(({ meta, available }) => available && isChosen(meta, settings, toolIds))
        .map(({ meta }) => meta);
      // Tools without a prompt of their own add no blank line, and when none has one the field is
      // left out.
      const instructions = chosen.flatMap(({ systemPromptAppend }) => systemPromptAppend || []).join("\n");
      return {
        tools: chosen.map((tool) => builtInTools.get(tool) ?? defineHttpTool(tool)),
        ...(instructions && { instructions }),
      };
    },

    // A failed tool does not reject: its message goes back as content under the call's id, so the
    // call still gets an answer.
    async run(call, request) {
      try {
        const result = await answer(call, request);
        return { toolCallId: call.id, ...(typeof result === "string" ? { content: result } : result) };
      } catch (error) {
        return { toolCallId: call.id, content: (error as Error).message, isError: true };
      }
    },

    list: () => toolsIn(store.read()),

    setEnabled(toolId, enabled) {
      assertKnown(toolId);
      store.setEnabled(toolId, enabled);
    },

    // Every value is text, so `hasApiKey` is "true" or "false". `asked` shows the fields of a
    // picture provider other than the stored one, without choosing it.
    describeCredentials(toolId, asked): Record<string, string> {
      const settings = store.read();
      if (toolId === pictureMeta.id) {
        const { hasApiKey, ...picture } = pictureSettingsIn(settings, asked);
        const { address, model } = pictures.services[picture.provider];
        return { ...picture, hasApiKey: String(hasApiKey), defaultBaseUrl: address, defaultModel: model };
      }
      const hasApiKey = String(settings.hasCredential(toolId, "apiKey"));
      if (toolId !== webSearchMeta.id) return { hasApiKey };
      return { hasApiKey, baseUrl: settings.credential(toolId, "baseUrl"), defaultBaseUrl: webSearch.publicAddress };
    },

    saveCredentials(toolId, credentials) {
      assertKnown(toolId);
      if (!isRecord(credentials) || Object.values(credentials).some((value) => typeof value !== "string")) {
        throw new Error("凭据必须是文字");
      }
      const { apiKey, baseUrl } = credentials;
      // Spaces around a pasted key are cut off, those inside it are refused: " sk-1 " passes and
      // "sk 1" throws.
      if (apiKey && /[^!-~]/.test(apiKey.trim())) throw new Error("API Key 中不能有空格或中文字符，请重新复制");
      if (toolId === pictureMeta.id) {
        return store.saveCredentials(toolId, formPictureCredentials(store.read(), credentials));
      }
      store.saveCredentials(toolId, {
        ...credentials,
        ...(apiKey && { apiKey: apiKey.trim() }),
        ...(baseUrl && { baseUrl: checkedServiceAddress(baseUrl) }),
      });
    },

    async test(toolId) {
      if (toolId === pictureMeta.id) return pictures.test();
      if (toolId !== webSearchMeta.id) return { success: false, message: `工具 ${toolId} 不支持测试` };
      return webSearch.test();
    },

    merge: store.merge,

    searchAccount() {
      const { credential } = store.read();
      return { apiKey: credential(webSearchMeta.id, "apiKey"), baseUrl: credential(webSearchMeta.id, "baseUrl") };
    },

    canSearch: () => isReady(webSearchMeta),
    canMakePictures: () => isReady(pictureMeta),

    pictureAccount: () => pictureAccountIn(store.read()),

    create(input) {
      const tool = checkedNewTool(input);
      if (store.read().customTools.some(({ id }) => id === tool.id)) throw new Error(`工具已存在: ${tool.id}`);
      // Adding writes no switch, and a tool without one counts as off.
      store.addCustomTool(tool);
    },

    remove(toolId) {
      // Built-in tools are not in this list, so their ids end here. For a custom one the store
      // drops the switch and credentials too.
      if (!store.read().customTools.some(({ id }) => id === toolId)) throw new Error(`自定义工具未找到: ${toolId}`);
      store.removeCustomTool(toolId);
    },
  };
}

/** A request that names its tools decides; otherwise the switches do. */
const isChosen = ({ id }: ChatToolMeta, settings: ToolSettings, toolIds?: readonly string[]) =>
  toolIds ? toolIds.includes(id) : settings.isEnabled(id);

/** Without headers and body, in which keys often stand. */
function shown({ httpConfig, ...tool }: ChatToolMeta): ChatToolMeta {
  // The stored method may be in lower case, which `checkedMethod` accepts, so pages get one
  // spelling. The result path is left out as well.
  const request = httpConfig && { method: httpConfig.method.toUpperCase(), urlTemplate: httpConfig.urlTemplate };
  return { ...tool, category: "custom", ...(request && { httpConfig: request }) };
}
