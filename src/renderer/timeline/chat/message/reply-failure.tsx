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
  const { text, isAboutKey } = explainFailure(error);
  const title = isAboutKey ? "渠道的 API Key 无效，或没有使用这个模型的权限" : hasBegun ? "回复中断了" : "没有得到回复";
  const actions = (
    <>
      {isAboutKey && (
        <Button size="small" kind="primary" onClick={() => openSettings("channels")}>
          打开渠道设置
        </Button>
      )}
      {onRetry && (
        <Button size="small" onClick={onRetry}>
          重试
        </Button>
      )}
    </>
  );
  return (
    <div className={hasBegun ? "mt-3" : ""}>
      <Notice tone="danger" title={title} actions={(isAboutKey || onRetry) && actions}>
        <span className="select-text">{text}</span>
      </Notice>
    </div>
  );
}
