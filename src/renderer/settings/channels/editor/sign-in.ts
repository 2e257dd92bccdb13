/*
 * Runs the browser login of a subscription and keeps its progress in the editor's signIn state.
 * The provider found in the form picks the host calls and texts from one table. A login ends with
 * a channel or with null, and then the state's error tells a failure from a cancelled login.
 */
import { hasCode } from "@riziro/shared/failures";
import type { Channel, ChannelCreateInput, DesktopApi } from "@riziro/shared/messages";
import { subscriptionOf, type SubscriptionProvider } from "@riziro/shared/providers";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import type { ChannelEditor } from "./channel-editor";
import { noSignIn } from "./editor-state";

export const SUBSCRIPTIONS = {
  "openai-codex": {
    name: "ChatGPT",
    login: (...login) => desktopAPI.loginCodexOAuth(...login),
    cancel: () => desktopAPI.cancelCodexOAuthLogin(),
    models: () => desktopAPI.listCodexModels(),
    success: "ChatGPT 订阅授权成功",
    failure: "Codex 授权失败，请重试",
  },
  xai: {
    name: "xAI",
    login: (...login) => desktopAPI.loginXaiOAuth(...login),
    cancel: () => desktopAPI.cancelXaiOAuthLogin(),
    models: () => desktopAPI.listXaiModels(),
    success: "xAI 订阅登录成功",
    failure: "xAI 订阅登录失败，请重试",
  },
} satisfies Record<SubscriptionProvider, { login: DesktopApi["loginCodexOAuth"] } & Record<string, unknown>>;

/** Null when it was given up, or has failed, which the editor then shows. */
export async function signIn(editor: ChannelEditor, target: string | ChannelCreateInput): Promise<Channel | null> {
  const provider = subscriptionOf(editor.read().values);
  // One login at a time: a second call while one runs gets null and leaves the first alone.
  if (!provider || editor.read().signIn.isRunning) return null;
  const { login, failure } = SUBSCRIPTIONS[provider];
  editor.update({ signIn: { ...noSignIn, isRunning: true } });
  // Subscribed before the login starts, so that a prompt sent early is not missed.
  const ignorePrompts = desktopAPI.onChannelLoginPrompt((prompt) =>
    editor.update({ signIn: { ...editor.read().signIn, prompt } }),
  );
  try {
    // An id logs in to an existing channel; create input makes the login bring forth a new one.
    const channel = await login(target, await editor.home.scope?.());
    editor.update({ signIn: noSignIn });
    return channel;
  } catch (error) {
    const isCancelled = hasCode(error, "SIGN_IN_CANCELLED");
    // Giving up is not an error: it clears the state and shows nothing.
    editor.update({ signIn: { ...noSignIn, error: isCancelled ? null : failureText(error, failure) } });
    return null;
  } finally {
    ignorePrompts();
  }
}
