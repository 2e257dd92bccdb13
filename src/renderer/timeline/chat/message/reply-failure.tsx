import { ACCOUNT_TITLES, accountRefusalIn } from "@riziro/shared/account";
import { FAILURE_TITLES } from "@riziro/shared/failures";
import { useSetAtom } from "jotai";
import { openSettingsAtom } from "../../../state/settings/settings-dialog";
import { Button } from "../../../ui/button";
import { Notice } from "../../../ui/notice";
import { explainFailure, type Failure } from "./failure-cause";

interface ReplyFailureProps {
  error: string;
  /** Some of the reply had come before. */
  hasBegun: boolean;
  onRetry: (() => void) | undefined;
}

export function ReplyFailure({ error, hasBegun, onRetry }: ReplyFailureProps) {
  const openSettings = useSetAtom(openSettingsAtom);
  const refusal = accountRefusalIn(String(error));
  const failure: Failure = refusal
    ? { text: refusal.message, title: ACCOUNT_TITLES[refusal.code] }
    : explainFailure(error);
  const isAboutKey = failure.title === FAILURE_TITLES.invalid_api_key;
  const actions = (
    <>
      {refusal?.code === "account_signed_out" && (
        <Button size="small" onClick={() => openSettings("account")}>
          登录团队账号
        </Button>
      )}
      {refusal?.code === "insufficient_credits" && (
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
        <Button size="small" kind={isAboutKey ? "ordinary" : "primary"} onClick={onRetry}>
          重试
        </Button>
      )}
    </>
  );
  return (
    <div className={hasBegun ? "mt-3" : ""}>
      <Notice
        tone="danger"
        title={failure.title ?? (hasBegun ? "回复中断了" : "没有得到回复")}
        actions={(refusal || isAboutKey || onRetry) && actions}
      >
        {failure.advice && <p>{failure.advice}</p>}
        <span className="select-text">{failure.text}</span>
      </Notice>
    </div>
  );
}
