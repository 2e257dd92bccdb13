/*
 * Shows the failure of a turn as a notice with its text, the offers for recovery and the
 * diagnostic details on demand. recoveryActionsOf proposes actions by name, and a table here ties
 * each name to a callback of the timeline, a page of the settings or the browser. Names that lead
 * nowhere at the moment are ruled out before buttons are made.
 */
import type { SDKAssistantMessage } from "@riziro/shared/agent-messages";
import { CHECK_KEY, THINKING_SIGNATURE_ERROR, turnFailureOf } from "@riziro/shared/failures";
import { useSetAtom } from "jotai";
import { desktopAPI } from "../../../lib/desktop-api";
import { openSettingsAtom } from "../../../state/settings/settings-dialog";
import { Button } from "../../../ui/button";
import { Notice } from "../../../ui/notice";
import { Tooltip } from "../../../ui/tooltip";
import { MessageMarkdown } from "../../markdown/message-markdown";
import { Arrow, stepLine } from "../../message/step-line";
import { useOpened } from "../../message/use-opened";
import type { AgentActions } from "../agent-timeline-props";
import { recoveryActionsOf } from "../model/recovery-actions";

/**
 * Such failures are known by their code, and both title and text then come from the shared
 * constant.
 */
const isSignatureFailure = (message: SDKAssistantMessage) => turnFailureOf(message) === THINKING_SIGNATURE_ERROR.code;

/**
 * The fixed text for a signature failure goes before the message's own. An empty error text also
 * ends in "未知错误", because || is used and not ??.
 */
export const errorTextOf = (message: SDKAssistantMessage) =>
  isSignatureFailure(message) ? THINKING_SIGNATURE_ERROR.message : message.error?.message || "未知错误";

interface ErrorMessageProps {
  id: string;
  message: SDKAssistantMessage;
  /** Absent for a failure that the session has left behind. */
  actions: AgentActions | undefined;
}

/** Why a turn has failed, and what the person can do about it. */
export function ErrorMessage({ id, message, actions }: ErrorMessageProps) {
  const openSettings = useSetAtom(openSettingsAtom);
  const { isOpen, toggle } = useOpened(`${id}:details`);
  // Anything but an array counts as no details, and the entries are turned into strings when
  // drawn, since their type isn't checked.
  const details = Array.isArray(message._errorDetails) ? message._errorDetails : [];
  // A callback the timeline hasn't given leaves undefined under its name, which looks the same as
  // an unknown name to the test below. The wrappers drop the payload; only open_external receives
  // it.
  const effects = new Map<string, ((payload: unknown) => void) | undefined>([
    ["retry", actions?.onRetry && (() => actions.onRetry?.())],
    ["compact", actions?.onCompact && (() => actions.onCompact?.())],
    ["retry_in_new_session", actions?.onRetryInNewSession && (() => actions.onRetryInNewSession?.())],
    ["select_model", actions?.onSelectModel && (() => actions.onSelectModel?.())],
    ["open_channel_settings", () => openSettings("channels")],
    ["open_account", () => openSettings("account")],
    ["open_credits", () => openSettings("credits")],
    ["settings", () => openSettings("channels")],
    ["open_external", openWebAddress],
  ]);
  // Without actions there are no buttons at all, not even those for settings. The test passed
  // along is what the non-null assertion in onClick relies on.
  const offers = actions ? recoveryActionsOf(message, (action) => effects.get(action) !== undefined) : [];
  // The first offer becomes the primary button, so the order of the offers matters.
  const buttons = offers.map(({ label, action, payload, hint }, index) => (
    <Tooltip key={index} text={hint}>
      <span className="flex">
        <Button size="small" kind={index === 0 ? "primary" : "ordinary"} onClick={() => effects.get(action)!(payload)}>
          {label}
        </Button>
      </span>
    </Tooltip>
  ));
  return (
    <Notice
      tone="danger"
      title={message._errorTitle ?? (isSignatureFailure(message) ? THINKING_SIGNATURE_ERROR.title : undefined)}
      actions={buttons.length > 0 && buttons}
    >
      <div className="max-h-60 overflow-y-auto [--text-reading--line-height:1.55] [--text-reading:var(--text-control)]">
        <MessageMarkdown>{errorTextOf(message)}</MessageMarkdown>
      </div>
      {turnFailureOf(message) === "invalid_api_key" && <p>{CHECK_KEY}</p>}
      {details.length > 0 && (
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={({ currentTarget }) => toggle(currentTarget)}
          className={stepLine}
        >
          {isOpen ? "收起诊断详情" : "查看诊断详情"}
          <Arrow isOpen={isOpen} />
        </button>
      )}
      {isOpen && (
        <ul className="max-h-60 list-inside list-disc overflow-y-auto font-mono text-caption whitespace-pre-wrap select-text">
          {details.map((detail, index) => (
            <li key={index}>{String(detail)}</li>
          ))}
        </ul>
      )}
    </Notice>
  );
}

function openWebAddress(address: unknown): void {
  if (typeof address === "string" && /^https?:\/\//i.test(address)) void desktopAPI.openExternal(address);
}
