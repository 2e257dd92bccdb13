/*
 * Puts the state of an update check into one short line of text. A switch on the status picks
 * wording, colour and icon, and each branch except the failed check draws through Words, which
 * lays them out alike. Nothing is stored or requested here, so the label follows the status it is
 * given.
 */
import type { UpdateStatus } from "@riziro/shared/messages";
import { CircleCheck, Sparkles } from "lucide-react";
import type { ReactNode } from "react";
import { Spinner } from "../../../ui/spinner";
import { Tooltip } from "../../../ui/tooltip";

const muted = "text-muted-foreground";

/** What is known of a newer version, in a few words. */
export function UpdateStatusLabel({ status }: { status: UpdateStatus }) {
  switch (status.status) {
    case "disabled":
      return <Words look={muted}>当前版本暂不支持应用内更新</Words>;
    case "checking":
      return <Words look={muted}>正在检查...</Words>;
    case "available":
      // With a manualUrl the reader has to fetch the file: version 1.2.0 then reads "新版本 v1.2.0
      // 可用，请手动下载", and without one it stops after "可用".
      return (
        <Words look="text-primary" icon={<Sparkles aria-hidden />}>
          {`新版本 v${status.version} 可用${status.manualUrl !== undefined ? "，请手动下载" : ""}`}
        </Words>
      );
    case "downloading":
      return <Words look={muted} icon={<Spinner />}>{`正在下载 v${status.version}`}</Words>;
    case "downloaded":
      return <Words look="text-primary" icon={<CircleCheck aria-hidden />}>{`更新 v${status.version} 已就绪`}</Words>;
    case "not-available":
      // Going back from a version also ends in this status, so left must be looked at before
      // saying that all is up to date.
      if (status.left) return <Words look={muted}>{`已从 v${status.left} 换回，不会再自动安装它`}</Words>;
      return (
        <Words look={muted} icon={<CircleCheck aria-hidden className="text-success" />}>
          已是最新版本
        </Words>
      );
    case "taken-back":
      return <Words look="text-danger">{`v${status.version} 没有能够启动，已换回当前版本`}</Words>;
    case "error":
      // The text is cut after two lines, so the tooltip carries the whole message. An empty one
      // gets wording of its own.
      return (
        <Tooltip text={status.error}>
          <span role="alert" className="line-clamp-2 max-w-72 text-control wrap-anywhere text-danger">
            {status.error ? `检查失败：${status.error}` : "检查失败，可重试"}
          </span>
        </Tooltip>
      );
    default:
      return <Words look={muted}>未检查</Words>;
  }
}

function Words({ look, icon, children }: { look: string; icon?: ReactNode; children: ReactNode }) {
  return (
    <span className={`flex items-center gap-1.5 text-control *:[svg]:size-4 *:[svg]:shrink-0 ${look}`}>
      {icon}
      {children}
    </span>
  );
}
