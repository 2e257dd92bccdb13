import { FAILURE_TITLES } from "@riziro/shared/failures";
import { useSetAtom } from "jotai";
import { openSettingsAtom } from "../../../state/settings/settings-dialog";
import { Button } from "../../../ui/button";
import { Notice } from "../../../ui/notice";
import { explainFailure } from "./failure-cause";

interface ReplyFailureProps {
  error: string;
  /** Some of the reply had come before. */
  hasBegun: boolean;
  onRetry: (() => void) | undefined;
}

export function ReplyFailure({ error, hasBegun, onRetry }: ReplyFailureProps) {
  const openSettings = useSetAtom(openSettingsAtom);
  const { text, cause, advice } = explainFailure(error);
  const isAboutKey = cause === "invalid_api_key";
  const title = cause ? FAILURE_TITLES[cause] : hasBegun ? "回复中断了" : "没有得到回复";
  const actions = (
    <>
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
      <Notice tone="danger" title={title} actions={(isAboutKey || onRetry) && actions}>
        {advice && <p>{advice}</p>}
        <span className="select-text">{text}</span>
      </Notice>
    </div>
  );
}
