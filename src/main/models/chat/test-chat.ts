/*
 * Builds a whole chat for tests: real storage in a temporary folder and a real HTTP client, but a
 * desktop held in memory. The parts are made first, then their handlers are registered, and last a
 * window is opened whose page the test uses. Tests add channels as they need them and must call
 * `end` when done.
 */
import { mkdtempSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { createHttpClient } from "@riziro/desktop/network";
import type { ModelChannel } from "@riziro/model-client";
import { createRootOwnership, layoutOf } from "@riziro/storage/root";
import { createSecretBox } from "@riziro/storage/secrets";
import { vi } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { createAttachments } from "../attachments";
import { registerAttachmentHandlers } from "../attachments/handlers";
import { createPictures, type Pictures } from "../pictures";
import { createWebSearch, type WebSearch } from "../web-search";
import { createChat } from "./index";

export const TEST_KEY = "sk-riziro-test";

/** Chat on a folder of its own, with a page that uses it and channels that a test adds. `isAway`: it is another process's. */
export async function startTestChat({ isAway = false } = {}) {
  const root = mkdtempSync(join(tmpdir(), "riziro-chat-"));
  // Keeps expected messages out of the test output, and lets a test check what was logged.
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const desktop = createMemoryDesktop();
  const listChanged = vi.fn();
  // Stands in for real extraction: the file's text is its content read as UTF-8.
  const extractText = vi.fn((path: string) => readFile(path, "utf8"));
  const layout = layoutOf(root);
  // Has to happen before the chat is created, so that it finds the folder already taken.
  if (isAway) createRootOwnership(root);
  const channels = new Map<string, ModelChannel>();
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro/test" });
  const attachments = createAttachments({ layout, documents: { extractText }, sessionFileAt: () => undefined });
  // `chat` is declared further down. That works because the function is called only when an
  // account is needed, by which time `chat` exists; calling it at once would throw.
  const webSearch: WebSearch = createWebSearch({ http, account: () => chat.searchAccount() });
  const pictures: Pictures = createPictures({
    http,
    settings: () => chat.pictureAccount(),
    account: { isSignedIn: () => false, session: async () => undefined, recoverSession: async () => undefined },
  });
  const chat = createChat({
    layout,
    secrets: createSecretBox({ ...layout, secureStorage: desktop.secureStorage }),
    promptsChanged: () => {},
    listChanged,
    listUnreadable: () => {},
    channels: { findChannel: (id) => channels.get(id), keyOf: () => TEST_KEY, routeOf: () => undefined },
    http: () => http,
    attachments,
    webSearch,
    pictures,
  });
  chat.registerHandlers(desktop.messages);
  registerAttachmentHandlers(desktop.messages, {
    attachments,
    conversations: chat.conversations,
    desktop,
    documents: { preview: async () => ({ html: "", text: "" }) },
    http: () => http,
    markOwner: () => () => true,
    previewDir: layout.attachmentBackupsDir,
  });
  const { page } = await desktop.windows.open({ address: "app:///" });
  return {
    page,
    desktop,
    extractText,
    chat,
    attachments,
    // The map is read at each lookup, so a channel added after the start is found. Adding the same
    // id again replaces the former channel.
    addChannel({ models, ...channel }: Pick<ModelChannel, "id" | "provider" | "baseUrl"> & { models: string[] }) {
      const enabled = models.map((id) => ({ id, enabled: true }));
      channels.set(channel.id, { name: channel.id, enabled: true, ...channel, models: enabled });
    },
    listChanged,
    layout,
    conversations: chat.conversations,
    async end() {
      // Replies stop first, since they may still be using the connection and the folder that go
      // away next.
      await chat.stopReplies();
      await http.close();
      vi.restoreAllMocks();
      await removeFolder(root);
    },
  };
}
