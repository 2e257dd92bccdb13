/** What the settings can do with the one account: log it in by a code, and say who may write to it. */
import type { DesktopRuntime, PageMessages } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import { isRecord, messageOf } from "@riziro/shared";
import type { WeChatBridgeState } from "@riziro/shared/messages";
import type { Bots } from "../bots";
import { readBotSettings } from "../bots/page-input";
import { drawCode } from "../draw-code";
import { configOf, WECHAT_BOT } from "./config-file";
import { awaitScan, fetchLoginCode } from "./login";

interface AccountParts {
  http: HttpClient;
  address: string;
  bots: Bots;
  windows: Pick<DesktopRuntime["messages"], "sendToAll">;
}

type LoginState = Pick<WeChatBridgeState, "status" | "qrCodeData" | "errorMessage">;

export function createWeChatAccount({ http, address, bots, windows }: AccountParts) {
  const { store } = bots;
  let login: AbortController | undefined;
  /** Until the account is connected, this is what there is to see. */
  let loginState: LoginState | undefined;

  // The login state is spread last, so its status hides the bot's own while a login runs or has
  // failed. Once it is undefined the spread adds nothing and the bot's status is seen again.
  const state = (): WeChatBridgeState => ({ ...bots.firstStatus(), ...loginState });
  const show = () => windows.sendToAll("wechat:status-changed", state());
  function showLogin(next: LoginState | undefined): void {
    loginState = next;
    show();
  }
  /** The status is for who ends it. */
  function endLogin(): void {
    // Aborting first makes the running login stop at its next check of the signal. Nothing is sent
    // to the windows from here, so callers that want it seen call show afterwards.
    login?.abort();
    login = undefined;
    loginState = undefined;
  }

  // Only one login runs at a time: starting another ends the one before. Each attempt keeps its
  // own controller in mine, since login may belong to a later attempt after any await.
  async function logIn(): Promise<void> {
    endLogin();
    const mine = (login = new AbortController());
    const parts = { http, address, signal: mine.signal };
    try {
      showLogin({ status: "waiting_scan" });
      const code = await fetchLoginCode(parts);
      const qrCodeData = await drawCode(code.content);
      // Drawing takes no signal, so a cancel during it is noticed only here. Without this check an
      // ended login would put its code over the newer state.
      mine.signal.throwIfAborted();
      // drawCode answers a failure with a blank text instead of throwing.
      if (!qrCodeData) throw new Error("二维码没能生成");
      showLogin({ status: "waiting_scan", qrCodeData });
      const scanned = () => showLogin({ status: "scanned", qrCodeData });
      const made = await awaitScan(parts, { id: code.id, scanned });
      // Checked once more before anything is stored, so that a login ended meanwhile replaces no
      // credentials.
      mine.signal.throwIfAborted();
      const before = store.find(WECHAT_BOT);
      store.save({
        ...(before && { id: WECHAT_BOT }),
        // Somebody else's account, and its owner, are no longer let in.
        allowedUserIds: before?.ownerId === made.ilinkUserId ? before.allowedUserIds : [],
        name: "微信",
        enabled: true,
        account: made.ilinkBotId,
        secret: made.botToken,
        address: made.baseUrl,
        ownerId: made.ilinkUserId,
        defaultWorkspaceId: undefined,
      });
      // The login state has to go before the bot starts, or it would keep hiding the status of the
      // connection.
      endLogin();
      await bots.start(WECHAT_BOT);
    } catch (error) {
      // Whoever ended or replaced this login has already set what is to be seen, so it finishes
      // without an error and leaves that state alone.
      if (mine.signal.aborted && login !== mine) return;
      login = undefined;
      const errorMessage = messageOf(error);
      console.error("[微信 Bridge] 登录失败:", errorMessage);
      // An earlier login still holds.
      showLogin(store.find(WECHAT_BOT) ? undefined : { status: "error", errorMessage });
      throw error;
    }
  }

  const config = () => configOf(store.find(WECHAT_BOT));
  function loggedIn() {
    const bot = store.find(WECHAT_BOT);
    if (!bot) throw new Error("没有已保存的微信凭证，请先扫码登录");
    return bot;
  }

  return {
    show,
    close: endLogin,
    registerHandlers(messages: PageMessages): void {
      messages.handle("wechat:get-config", config);
      messages.handle("wechat:save-config", (_, input) => {
        // Throws before the first login, as there is no account to save settings for. The stored
        // id and name are spread after the page's input and win over it, and the account never
        // comes from the page.
        const { id, name, account } = loggedIn();
        bots.save({ ...readBotSettings({ ...(isRecord(input) && input), id, name }), account, secret: "" });
        show();
        return config();
      });
      messages.handle("wechat:start-login", logIn);
      messages.handle("wechat:cancel-login", () => {
        endLogin();
        show();
      });
      messages.handle("wechat:logout", () => {
        endLogin();
        bots.remove(WECHAT_BOT);
        show();
      });
      messages.handle("wechat:get-status", state);
      messages.handle("wechat:list-bindings", () => bots.listBindings());
      messages.handle("wechat:update-binding", (_, change) => bots.updateBinding(change));
      messages.handle("wechat:remove-binding", (_, chatId) => bots.removeBinding(chatId));
    },
  };
}
