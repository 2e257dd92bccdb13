/*
 * Connects the pages' DingTalk channels to the bots that all platforms share. Input from a page is
 * turned into the shared form, where `clientId` is the account and `clientSecret` the secret, and
 * bots go back through `forPage`, which picks the fields a page may see. The older channels for a
 * single bot work on the first one in the store, and the newer ones name a bot by its id.
 */
import type { PageMessages } from "@riziro/desktop";
import type { DingTalkBot, DingTalkBotInput, DingTalkConfigInput } from "@riziro/shared/messages";
import type { Bots } from "../bots";
import type { Bot } from "../bots/bot-store";
import { readBotSettings, textIn } from "../bots/page-input";

/** A page never gets a secret, in no form. */
const forPage = ({ id, name, enabled, account: clientId, defaultWorkspaceId, allowedUserIds }: Bot): DingTalkBot => ({
  ...{ id, name, enabled, clientId, allowedUserIds },
  ...(defaultWorkspaceId && { defaultWorkspaceId }),
});

export function registerDingTalkHandlers(messages: PageMessages, bots: Bots): void {
  const { store } = bots;
  const save = (input: DingTalkBotInput) =>
    bots.save({
      ...readBotSettings(input),
      account: textIn(input, "clientId"),
      secret: textIn(input, "clientSecret"),
    });

  /** The first bot, as the settings knew it when there was only one. */
  function first() {
    // With an empty store the page still gets a whole answer: disabled, and with a blank client
    // id.
    const bot = store.list()[0];
    return {
      enabled: bot?.enabled ?? false,
      clientId: bot?.account ?? "",
      defaultWorkspaceId: bot?.defaultWorkspaceId,
    };
  }
  messages.handle("dingtalk:get-config", first);
  // Despite the channel's name, the answer is just true or false: whether the first bot has a
  // secret.
  messages.handle("dingtalk:get-decrypted-secret", () => Boolean(store.list()[0]?.secret));
  messages.handle("dingtalk:save-config", (_, input: DingTalkConfigInput) => {
    // With no bot yet, no id is passed on and the default name is used. Otherwise the first bot's
    // id and name are put over the input, so this channel cannot rename it.
    const { id, name = "钉钉助手" } = store.list()[0] ?? {};
    save({ ...input, ...(id && { id }), name });
    return first();
  });

  messages.handle("dingtalk:get-multi-config", () => ({ bots: store.list().map(forPage) }));
  messages.handle("dingtalk:save-bot-config", (_, input) => forPage(save(input)));
  messages.handle("dingtalk:remove-bot", (_, id) => bots.remove(id));
  messages.handle("dingtalk:get-bot-decrypted-secret", (_, id) => store.known(id).secret !== "");
  // Missing values become blank text, so `bots.test` gets two strings.
  messages.handle("dingtalk:test-connection", (_, id, secret) => bots.test(String(id ?? ""), String(secret ?? "")));
  messages.handle("dingtalk:start-bot", (_, id) => bots.start(id));
  messages.handle("dingtalk:stop-bot", (_, id) => bots.stop(id));
  messages.handle("dingtalk:start-bridge", () => bots.startAll());
  messages.handle("dingtalk:stop-bridge", () => bots.stopAll());
  messages.handle("dingtalk:get-status", () => bots.firstStatus());
  messages.handle("dingtalk:get-multi-status", () => bots.statuses());
  messages.handle("dingtalk:list-bindings", () => bots.listBindings());
  messages.handle("dingtalk:update-binding", (_, change) => bots.updateBinding(change));
  messages.handle("dingtalk:remove-binding", (_, chatId) => bots.removeBinding(chatId));
}
