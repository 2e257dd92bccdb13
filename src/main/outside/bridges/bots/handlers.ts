/** What the settings can do with the bots of a platform on which an app with an id and a secret stands for each. */
import type { PageMessages } from "@riziro/desktop";
import { isRecord } from "@riziro/shared";
import type { DingTalkBot, FeishuBot } from "@riziro/shared/messages";
import type { Bots } from ".";
import type { PlatformBot } from "../platform";
import type { AppRegistrations } from "../feishu/registration";
import { textIn } from "../read-record";
import type { AppFields, Bot } from "./bot-store";
import { readBotSettings } from "./page-input";

export function registerBotHandlers<Place extends PlatformBot>(
  messages: PageMessages,
  platform: "dingtalk" | "feishu",
  bots: Bots<Place>,
  fields: AppFields,
  /** Apps that the host itself has just had made. */
  made?: Pick<AppRegistrations, "find" | "forget">,
): void {
  const { store } = bots;
  /** A page never gets a secret, in no form. */
  function forPage(bot: Bot) {
    const { account, secret, ...rest } = bot;
    return { ...rest, [fields.account]: account, hasCredentials: secret !== "" } as unknown as DingTalkBot & FeishuBot;
  }
  /** What is absent stays as it is now, which may be newer than what the page shows. */
  function save(input: unknown): Bot {
    const stored = store.find(textIn(input, "id"));
    const given = { ...(stored && forPage(stored)), ...(isRecord(input) && input) };
    const account = textIn(given, fields.account).trim();
    const isSameApp = stored?.account === account;
    const app = isSameApp ? stored : made?.find(account);
    const secret = textIn(given, fields.secret) || (!isSameApp && app?.secret) || "";
    const saved = bots.save({ ...readBotSettings(given), account, secret, address: app?.address });
    made?.forget(account);
    return saved;
  }

  messages.handle(`${platform}:get-multi-config`, () => ({ bots: store.list().map(forPage) }));
  messages.handle(`${platform}:save-bot-config`, (_, input) => forPage(save(input)));
  messages.handle(`${platform}:remove-bot`, (_, id) => bots.remove(id));
  messages.handle(`${platform}:test-connection`, (_, id, secret) => bots.test(String(id ?? ""), String(secret ?? "")));
  messages.handle(`${platform}:get-multi-status`, () => bots.statuses());
  messages.handle(`${platform}:list-bindings`, () => bots.listBindings());
  messages.handle(`${platform}:update-binding`, (_, change) => bots.updateBinding(change));
  messages.handle(`${platform}:remove-binding`, (_, chatId, botId?: string) => bots.removeBinding(chatId, botId));
}
