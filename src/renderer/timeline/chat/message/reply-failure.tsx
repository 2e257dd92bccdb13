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
  const { text, cause, advice }: Failure = refusal ? { text: refusal.message } : explainFailure(error);
  const isAboutKey = cause === "invalid_api_key";
  const title = refusal
    ? ACCOUNT_TITLES[refusal.code]
    : cause
      ? FAILURE_TITLES[cause]
      : hasBegun
        ? "回复中断了"
        : "没有得到回复";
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
      <Notice tone="danger" title={title} actions={(refusal || isAboutKey || onRetry) && actions}>
        {advice && <p>{advice}</p>}
        <span className="select-text">{text}</span>
      </Notice>
    </div>
  );
}
