import { useSetAtom } from "jotai";
import { ShieldAlert } from "lucide-react";
import { useEffect, useRef } from "react";
import { useAction } from "../../lib/use-action";
import { updateAppSettingsAtom } from "../../state/settings/app-settings";
import { Button } from "../../ui/button";

/** Before the first page: who else acts here, and with whose name. The host opens nothing until it is acknowledged. */
export function RiskNotice({ autoFocus }: { autoFocus: boolean }) {
  const notice = useRef<HTMLElement>(null);
  // The notice gets the focus, and not its button: whoever already types an address has agreed to nothing.
  useEffect(() => {
    if (autoFocus) notice.current!.focus();
  }, [autoFocus]);
  const update = useSetAtom(updateAppSettingsAtom);
  const acknowledge = useAction("没能记下你的选择", async () => {
    await update({ browserRiskAcknowledged: true });
  });
  return (
    <section
      ref={notice}
      tabIndex={-1}
      data-riziro-navigation-region="work"
      aria-labelledby="browser-risk"
      className="grid h-full place-items-center overflow-y-auto p-6 outline-none"
    >
      <div className="flex max-w-105 flex-col gap-3 text-control">
        <ShieldAlert aria-hidden className="size-6 text-muted-foreground" />
        <h1 id="browser-risk" className="text-title font-medium text-balance">
          你和 Agent 共用这个浏览器
        </h1>
        <ul className="flex list-disc flex-col gap-1.5 pl-5 text-muted-foreground">
          <li>
            Agent
            能打开网页、点击和填写。你在这里登录的账号，这个工作区的所有会话和定时任务都能用，能指挥机器人的人也能。
          </li>
          <li>网页上的文字可能误导 Agent，让它做你没有要求的事。</li>
          <li>付款、发布、删除这类操作，请看着它做，随时可以停止。</li>
        </ul>
        <div className="mt-2">
          <Button kind="primary" isBusy={acknowledge.isBusy} onClick={() => acknowledge.run()}>
            知道了，开始使用
          </Button>
        </div>
      </div>
    </section>
  );
}
