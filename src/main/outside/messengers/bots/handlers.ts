/** What the settings can do with bots. It is the same on every platform. */
import type { PageMessages } from "@riziro/desktop";
import { messagingPlatforms, type MessagingPlatform } from "@riziro/shared/bots";
import type { Bots } from ".";
import type { MessengersPorts } from "../ports";

export function registerBotHandlers(
  messages: PageMessages,
  platforms: Readonly<Record<MessagingPlatform, Bots>>,
  sessions: Pick<MessengersPorts["sessions"], "listSessions" | "listWorkspaces">,
): void {
  function on(platform: MessagingPlatform): Bots {
    // The platform comes from the page, so its type proves nothing at run time. Object.hasOwn also
    // turns away inherited names such as toString, which a plain lookup would find.
    if (!Object.hasOwn(messagingPlatforms, platform)) throw new Error("这个平台还不能使用");
    return platforms[platform];
  }
  // An empty id stands for somebody the platform did not name, and mayCommand refuses it, so
  // neither allow nor decline is called with one.
  function known(userId: unknown): string {
    if (typeof userId !== "string" || !userId) throw new Error("没有指定是谁");
    return userId;
  }

  messages.handle("bots:list", (_, platform) => on(platform).shown());
  messages.handle("bots:save", (_, platform, input) => on(platform).saveFromPage(input));
  messages.handle("bots:remove", (_, platform, botId) => on(platform).remove(botId));
  // What is missing becomes an empty string; String alone would turn undefined into the text
  // "undefined".
  messages.handle("bots:test", (_, platform, account, secret) =>
    on(platform).test(String(account ?? ""), String(secret ?? "")),
  );
  messages.handle("bots:start-scan", (_, platform) => on(platform).scan.start());
  messages.handle("bots:cancel-scan", (_, platform) => on(platform).scan.cancel());
  messages.handle("bots:allow-sender", (_, platform, botId, userId) => on(platform).allow(botId, known(userId)));
  messages.handle("bots:decline-sender", (_, platform, botId, userId) => on(platform).decline(botId, known(userId)));
  messages.handle("bots:list-bindings", (_, platform) => on(platform).listBindings());
  messages.handle("bots:update-binding", (_, platform, change) => on(platform).updateBinding(change));
  messages.handle("bots:remove-binding", (_, platform, chatId, botId) => on(platform).removeBinding(chatId, botId));
  // This request takes no platform: the places are the same for all of them. Drafts are left out,
  // each session is cut down to three fields, and a null workspaceId goes out as undefined.
  messages.handle("bots:list-places", () => ({
    workspaces: [...sessions.listWorkspaces()],
    sessions: sessions
      .listSessions(true)
      .filter(({ draft }) => !draft)
      .map(({ id, title, workspaceId }) => ({ id, title, workspaceId: workspaceId ?? undefined })),
  }));
}
