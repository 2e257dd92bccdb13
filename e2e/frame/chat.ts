import { readFileSync } from "node:fs";
import path from "node:path";
import type { ConversationMessage, ConversationMeta } from "@riziro/shared/conversations";
import type { ProviderId } from "@riziro/shared/providers";
import type { Locator, Page } from "playwright-core";
import { startModelProvider, type ModelProvider, type RecordedRequest } from "../../tools/model-provider";
import type { HostOptions } from "./host-process";
import { startRiziro, type Riziro } from "./riziro";
import { homeWithOpenConversations, type StoredConversation } from "./stored-conversations";

export const CHAT_KEY = "sk-riziro-chat-test";

export interface ChatOptions extends Pick<HostOptions, "environment" | "files" | "program"> {
  /** Open in tabs, the first in front; by default one without messages. */
  conversations?: readonly StoredConversation[];
  /** One channel each, named after it; the first serves new conversations. */
  providers?: readonly ProviderId[];
  settings?: object;
}

/** Riziro with an open conversation, and channels that lead to a provider on this machine. */
export interface Chat {
  readonly provider: ModelProvider;
  readonly riziro: Riziro;
  readonly page: Page;
}

export async function startChat(options: ChatOptions = {}, start = startRiziro): Promise<Chat> {
  const { conversations = [{ title: "新对话" }], providers = ["anthropic-compatible"], settings } = options;
  const provider = await startModelProvider({ key: CHAT_KEY });
  const riziro = await start({
    home: homeWithOpenConversations(conversations, settings),
    environment: options.environment,
    program: options.program,
    files: { ...channelsFile(provider, providers), ...options.files },
  });
  const page = await riziro.mainWindow();
  await composerOf(page).waitFor();
  await page.getByRole("button", { name: /^模型：/ }).waitFor();
  return { provider, riziro, page };
}

/** One channel for each of `providers`, named after it. All lead to the same provider on this machine. */
export function channelsFile(provider: ModelProvider, providers: readonly ProviderId[]): Record<string, string> {
  const channels = providers.map((id) => ({
    id,
    name: id,
    provider: id,
    baseUrl: id === "google" || id.startsWith("anthropic") ? provider.url : `${provider.url}/v1`,
    apiKey: CHAT_KEY,
    models: [
      { id: "riziro-small", name: "Riziro Small", enabled: true },
      { id: "riziro-large", name: "Riziro Large", enabled: true },
    ],
    enabled: true,
    createdAt: 1,
    updatedAt: 1,
  }));
  return { ".riziro/channels.json": JSON.stringify({ version: 1, channels }) };
}

export const composerOf = (page: Page): Locator => page.getByRole("textbox", { name: "消息", exact: true });

/** The same field as soon as its editor has taken the place of the plain one, which takes keys but tells no text. */
export const editorOf = (page: Page): Locator => composerOf(page).and(page.locator("[contenteditable]"));

/** Questions and replies, oldest first; the reply that is being written too. */
export const messagesOf = (page: Page, role?: "user" | "assistant"): Locator =>
  page.locator(role ? `[data-message-role=${role}]` : "[data-message-role]");

export async function send(page: Page, text: string): Promise<void> {
  await composerOf(page).fill(text);
  await composerOf(page).press("Enter");
}

/** Sends, and waits until the reply stands among the stored messages. */
export async function ask(page: Page, text: string): Promise<void> {
  await send(page, text);
  await messagesOf(page, "user").filter({ hasText: text }).last().waitFor();
  await replyHasEnded(page);
}

export const replyHasEnded = (page: Page): Promise<void> =>
  page.locator('[data-message-id^="live:"]').waitFor({ state: "detached" });

/** The words that the tests have put between angle brackets, as the window shows them. */
export const shown = async (page: Page) =>
  (await messagesOf(page).allInnerTexts()).map((text) => /〈(.*)〉/.exec(text)?.[1]);

/** With the message that shows these words. */
export async function act(page: Page, words: string, action: string): Promise<void> {
  const message = messagesOf(page).filter({ hasText: `〈${words}〉` });
  await message.hover();
  await message.getByRole("button", { name: action }).click();
}

/** What lies on disk of the conversation that was used last, in all its branches. */
export function storedMessages({ root }: Pick<Riziro, "root">): ConversationMessage[] {
  const list = JSON.parse(readFileSync(path.join(root, "conversations.json"), "utf8")) as {
    conversations: ConversationMeta[];
  };
  const { id } = list.conversations.reduce((last, each) => (each.updatedAt > last.updatedAt ? each : last));
  const lines = readFileSync(path.join(root, "conversations", `${id}.jsonl`), "utf8").split("\n");
  return lines.filter(Boolean).map((line) => JSON.parse(line) as ConversationMessage);
}

/** The body of the last request for a reply, as JSON. Requests for titles come in between, and do not count. */
export function lastAsked({ requests }: ModelProvider): string {
  const isForReply = ({ path, body }: RecordedRequest) =>
    path.includes(":streamGenerateContent") || (body as { stream?: boolean } | null)?.stream === true;
  return JSON.stringify(requests.findLast(isForReply)?.body);
}
