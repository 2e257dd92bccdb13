/*
 * Shows the account part of a channel that runs on a subscription, and nothing for other
 * providers. What appears follows from the editor's state: a running login shows the prompt and a
 * cancel button, otherwise an error comes before the signed-in note, and that before the
 * invitation. Logging in and out are handed in by the surrounding view, while cancelling goes
 * straight to the editor.
 */
import { runtimesOfProvider, subscriptionOf } from "@riziro/shared/providers";
import { agentRuntimeLabel } from "@riziro/shared/sessions";
import { useAtomValue } from "jotai";
import { LogIn } from "lucide-react";
import { bringIntoView } from "../../../lib/bring-into-view";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import { ExternalLink } from "../../../ui/external-link";
import { TestResult } from "../../../ui/test-result";
import { channelHomeAtom } from "../channel-home";
import type { ChannelEditor } from "./channel-editor";
import type { EditorState } from "./editor-state";
import { SUBSCRIPTIONS } from "./sign-in";

export interface LoginActions {
  signIn(): void;
  /**
   * Optional, as a channel not yet created has no login to end.
   */
  signOut?(): Promise<void>;
}

/** Stands in the place of the key and its test. */
export function SubscriptionLogin({ editor, actions }: { editor: ChannelEditor; actions: LoginActions }) {
  const { values, saved, signIn } = useAtomValue(editor.stateAtom);
  // Without a signOut the action resolves at once and does nothing.
  const signOut = useAction("退出登录失败，请重试", async () => actions.signOut?.());
  const provider = subscriptionOf(values);
  const home = useAtomValue(channelHomeAtom);
  if (!provider) return null;
  // Where the channel's home does not keep logins itself, a button would be of no use; the text
  // names the device to go to.
  if (!home.keepsLogins) {
    return <p className="p-4 text-control text-muted-foreground">订阅账号在「{home.name}」那台设备上登录。</p>;
  }
  const { name } = SUBSCRIPTIONS[provider];
  const runtimes = runtimesOfProvider(provider).map(agentRuntimeLabel).join(" / ");
  // Judged by the saved channel, not by the form alone. If a saved ChatGPT login has its provider
  // switched to xai in the form, the two differ and the button offers a first login instead of a
  // renewed one.
  const isSignedIn = saved !== null && saved.channel.hasApiKey && subscriptionOf(saved.channel) === provider;
  return (
    <div className="flex items-start gap-3 p-4">
      <Button icon={<LogIn />} isBusy={signIn.isRunning} onClick={actions.signIn}>
        {isSignedIn ? "重新登录" : `登录 ${name}`}
      </Button>
      <div role="status" className="min-w-0 flex-1 py-1.5 text-control text-muted-foreground">
        {signIn.isRunning ? (
          <Waiting prompt={signIn.prompt} />
        ) : signIn.error ? (
          <TestResult success={false} message={signIn.error} />
        ) : isSignedIn ? (
          <TestResult success message={`已登录。新建 Agent 会话、内核选 ${runtimes} 即可使用；不用于 Chat 模式`} />
        ) : (
          `在浏览器里登录 ${name} 账号，用订阅额度运行 Agent（${runtimes} 内核），不需要 API Key${home.id === "core" ? `。登录交给「${home.name}」保管和续期` : ""}`
        )}
      </div>
      {signIn.isRunning ? (
        <Button kind="quiet" onClick={editor.cancelSignIn}>
          取消
        </Button>
      ) : (
        isSignedIn && (
          <Button kind="quiet" isBusy={signOut.isBusy} onClick={signOut.run}>
            退出登录
          </Button>
        )
      )}
    </div>
  );
}

/**
 * The prompt is null until the host sends one. The block with the link mounts when it arrives, and
 * that is when its ref scrolls it into view. A device code is shown only for logins that have one.
 */
function Waiting({ prompt }: Pick<EditorState["signIn"], "prompt">) {
  if (!prompt) return "正在连接登录服务…";
  return (
    // The button at the form's foot begins a login too.
    <div ref={bringIntoView}>
      <p>
        请在浏览器中完成授权。没有打开？
        <ExternalLink href={prompt.address}>打开授权页面</ExternalLink>
      </p>
      {prompt.userCode && (
        <p className="mt-1">
          设备码 <span className="font-mono text-body font-semibold text-foreground select-all">{prompt.userCode}</span>
        </p>
      )}
    </div>
  );
}
