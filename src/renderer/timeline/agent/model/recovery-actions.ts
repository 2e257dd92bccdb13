import type { SDKAssistantMessage, SDKErrorAction } from "@riziro/shared/agent-messages";
import { turnFailureOf } from "@riziro/shared/failures";

type RecoveryAction = Pick<SDKErrorAction, "label" | "action" | "payload"> & { hint?: string };

const retry = { label: "重试", action: "retry" };
const selectModel = { label: "重新选择模型", action: "select_model" };
const retryElsewhere = {
  label: "在新会话中重试",
  action: "retry_in_new_session",
  hint: "如遇到未知错误，可点此按钮在新会话中尝试解决",
};

/** Another model of the same channel would be refused as well. */
const openChannel = { label: "打开渠道设置", action: "open_channel_settings" };

/** What the words of these failures advise, and the way on once it has been done. */
const remedies = new Map<unknown, RecoveryAction[]>([
  ["invalid_api_key", [openChannel]],
  ["login_expired", [openChannel]],
  ["invalid_request", [selectModel, retry, retryElsewhere]],
  ["content_refused", [selectModel, retry]],
  ["invalid_model", [selectModel, retry]],
  ["billing_error", [selectModel, retry]],
]);

/** The host's own offers that can be taken up here; without any, what usually helps. The first is the best. */
export function recoveryActionsOf(
  failure: SDKAssistantMessage,
  isPossible: (action: string) => boolean,
): RecoveryAction[] {
  const { _errorActions } = failure;
  const code = turnFailureOf(failure);
  const possible = (actions: readonly RecoveryAction[]) => actions.filter((each) => isPossible(each?.action));
  const offered = possible(Array.isArray(_errorActions) ? _errorActions : []);
  const lacking = possible(remedies.get(code) ?? []).filter(
    ({ action }) => !offered.some((other) => other.action === action),
  );
  // The host offers the settings with every failure; trying again or compacting is the better way on.
  const rank = ({ action }: RecoveryAction) => Number(action === "settings");
  const leadsToSettings = lacking.some(({ action }) => action === "open_channel_settings");
  const all = [...lacking, ...offered.filter((each) => !(leadsToSettings && rank(each)))];
  if (all.length > 0) return all.sort((a, b) => rank(a) - rank(b));

  if (code === "thinking_signature_invalid") {
    return possible([
      { label: "在新对话继续", action: "retry_in_new_session", hint: "新建对话并引用当前会话继续" },
      retry,
    ]);
  }
  return possible([
    ...(code === "prompt_too_long" ? [{ label: "压缩上下文", action: "compact" }] : []),
    retry,
    retryElsewhere,
  ]);
}
