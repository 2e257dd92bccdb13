/*
 * Builds the hover panel that lists the last messages of a session. useSessionPreview settles
 * whether the panel may open and hands useHoverPanel the element to show. SessionPreview then
 * reads the end of the session through the sessionKinds entry for its type, and that single result
 * decides between loading, failure, emptiness and the messages.
 */
import { useCallback } from "react";
import { useAppSetting } from "../../state/settings/app-settings";
import type { SessionType } from "../../state";
import { MessageLine } from "../../timeline/one-line/message-line";
import { useHostData } from "../../lib/use-host-data";
import { useHoverPanel, type HoverPanelOptions } from "../../ui/hover-panel";
import { SkeletonRows } from "../../ui/skeleton";
import { StatusNotice } from "../../ui/status-notice";
import { sessionKinds } from "../session-kinds";
import { WorkspaceName } from "../workspace-name";

/**
 * A limit for the rows that are read. The header shows the total from the answer instead, so its
 * number can differ from the rows listed.
 */
const SHOWN_MESSAGES = 30;

interface Previewed {
  type: SessionType;
  id: string;
  title: string;
}

/** What a session was last about, for who looks for the right one: at rows, tabs and search results alike. */
export function useSessionPreview({ type, id, title }: Previewed, options: Omit<HoverPanelOptions, "label">) {
  // Only an explicit false turns previews off, so a setting that has no value yet leaves them on.
  // The caller can disable its own panel besides.
  const isDisabled = useAppSetting("sessionHoverPreviewEnabled") === false || options.isDisabled;
  // The options are spread first, so the label and the combined isDisabled win over them. The key
  // remounts the preview for another id, so no state carries over from one session to the next.
  return useHoverPanel(
    { ...options, label: "对话预览", isDisabled },
    <SessionPreview key={id} type={type} id={id} title={title} />,
  );
}

/** Read each time that it opens, and so never out of date. */
function SessionPreview({ type, id, title }: Previewed) {
  // Memoised because useHostData receives the function itself: its identity changes only with the
  // session, not with each render.
  const load = useCallback(() => sessionKinds[type].readEnd(id, SHOWN_MESSAGES), [type, id]);
  const { value, failure, isLoading } = useHostData("会话迷你地图", load);
  return (
    <>
      <header className="flex shrink-0 items-baseline gap-2 border-b border-border px-3 py-2">
        <span className="min-w-0 flex-1 font-medium wrap-anywhere">{title}</span>
        <WorkspaceName sessionId={id} />
        <span className="shrink-0 text-caption text-muted-foreground tabular-nums">
          {isLoading ? "加载中" : value && `${value.total} 条`}
        </span>
      </header>
      {isLoading && (
        <div className="animate-appear-late">
          <StatusNotice isLoading message="正在读取会话..." />
          <SkeletonRows count={6} />
        </div>
      )}
      {failure !== null && <StatusNotice message="无法加载会话内容" />}
      {value?.messages.length === 0 && <p className="p-3 text-muted-foreground">暂无可预览内容</p>}
      {value && value.messages.length > 0 && (
        // Turned round, it begins at its end.
        <div className="flex min-h-0 flex-col-reverse overflow-y-auto">
          <ul className="flex flex-col gap-1 p-1.5">
            {value.messages.map((message) => (
              <li key={message.id} className={`rounded-sm p-1.5 ${message.role === "user" ? "bg-hover" : ""}`}>
                <MessageLine message={message} />
              </li>
            ))}
          </ul>
        </div>
      )}
    </>
  );
}
