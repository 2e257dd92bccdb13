/*
 * Puts a danger notice where a reply failed, with the buttons that fit the cause. `explainFailure`
 * reads the code, the words and sometimes a title or advice from the message, and that code
 * decides which settings page is offered and which button is primary. Retrying and continuing
 * belong to the caller, and appear only where it passes a callback.
 */
import type { ConversationMessage } from "@riziro/shared/conversations";
import { useSetAtom } from "jotai";
import { openSettingsAtom } from "../../../state/settings/settings-dialog";
import { Button } from "../../../ui/button";
import { Notice } from "../../../ui/notice";
import { explainFailure } from "./failure-cause";

interface ReplyFailureProps {
  message: ConversationMessage;
  /** Some of the reply had come before. */
  hasBegun: boolean;
  onRetry: (() => void) | undefined;
  /** Lets the model write on where it has ended. */
  onContinue: (() => void) | undefined;
}

export function ReplyFailure({ message, hasBegun, onRetry, onContinue }: ReplyFailureProps) {
  const openSettings = useSetAtom(openSettingsAtom);
  const { text, code, title, advice } = explainFailure(message);
  // For both of these the settings button is primary and retrying steps back to ordinary, since
  // the same key is likely to be refused again.
  const isAboutKey = code === "invalid_api_key" || code === "forbidden";
  // Either code brings up the actions by itself, so the way to the settings is there even when
  // `onRetry` is undefined.
  const isAboutAccount = code === "account_signed_out" || code === "insufficient_credits";
  const canContinue = code === "max_tokens" && onContinue;
  const actions = (
    <>
      {canContinue && (
        <Button size="small" kind="primary" onClick={onContinue}>
          接着写
        </Button>
      )}
      {code === "account_signed_out" && (
        <Button size="small" onClick={() => openSettings("account")}>
          登录团队账号
        </Button>
      )}
      {code === "insufficient_credits" && (
        <Button size="small" onClick={() => openSettings("credits")}>
          查看额度
        </Button>
      )}
      {isAboutKey && (
        <Button size="small" kind="primary" onClick={() => openSettings("channels")}>
          打开渠道设置
        </Button>
      )}
      {onRetry && (
        <Button size="small" kind={isAboutKey || code === "max_tokens" ? "ordinary" : "primary"} onClick={onRetry}>
          重试
        </Button>
      )}
    </>
  );
  return (
    <div className={hasBegun ? "mt-3" : ""}>
      <Notice
        tone="danger"
        title={title ?? (hasBegun ? "回复中断了" : "没有得到回复")}
        actions={(isAboutAccount || isAboutKey || onRetry) && actions}
      >
        {advice && <p>{advice}</p>}
        <span className="select-text">{text}</span>
      </Notice>
    </div>
  );
}
