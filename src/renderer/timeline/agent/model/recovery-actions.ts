import {
  isThinkingSignatureError,
  THINKING_SIGNATURE_ERROR,
  type SDKAssistantMessage,
  type SDKErrorAction,
} from "@riziro/shared/agent-messages";

export type RecoveryAction = Pick<SDKErrorAction, "label" | "action" | "payload"> & { hint?: string };

export const isSignatureFailure = ({ _errorCode, error }: SDKAssistantMessage) =>
  _errorCode === THINKING_SIGNATURE_ERROR.code || isThinkingSignatureError(error?.message ?? "");

const retry = { label: "重试", action: "retry" };
const selectModel = { label: "重新选择模型", action: "select_model" };
const retryElsewhere = {
  label: "在新会话中重试",
  action: "retry_in_new_session",
  hint: "如遇到未知错误，可点此按钮在新会话中尝试解决",
};

/** What the words of these failures advise, and the way on once it has been done. */
const remedies = new Map<unknown, RecoveryAction[]>([
  // Another model of the same channel would be refused as well.
  ["invalid_api_key", [{ label: "打开渠道设置", action: "open_channel_settings" }]],
  ["invalid_request", [selectModel, retry, retryElsewhere]],
  ["invalid_model", [selectModel, retry]],
  ["billing_error", [selectModel, retry]],
]);

/** The host's own offers that can be taken up here; without any, what usually helps. The first is the best. */
export function recoveryActionsOf(
  failure: SDKAssistantMessage,
  isPossible: (action: string) => boolean,
): RecoveryAction[] {
  const { _errorActions, _errorCode } = failure;
  const possible = (actions: readonly RecoveryAction[]) => actions.filter((each) => isPossible(each?.action));
  const offered = possible(Array.isArray(_errorActions) ? _errorActions : []);
  const lacking = possible(remedies.get(_errorCode) ?? []).filter(
    ({ action }) => !offered.some((other) => other.action === action),
  );
  // The host offers the settings with every failure; trying again or compacting is the better way on.
  const rank = ({ action }: RecoveryAction) => Number(action === "settings");
  const leadsToSettings = lacking.some(({ action }) => action === "open_channel_settings");
  const all = [...lacking, ...offered.filter((each) => !(leadsToSettings && rank(each)))];
  if (all.length > 0) return all.sort((a, b) => rank(a) - rank(b));

  if (isSignatureFailure(failure)) {
    return possible([
      { label: "在新对话继续", action: "retry_in_new_session", hint: "新建对话并引用当前会话继续" },
      retry,
    ]);
  }
  return possible([
    ...(_errorCode === "prompt_too_long" ? [{ label: "压缩上下文", action: "compact" }] : []),
    retry,
    retryElsewhere,
  ]);
}
