/*
 * Shows, for reading only, what agents have changed or proposed to change about presets. The
 * dialog gives the frame and its inner list reads the events from the host, so loading, failure
 * and emptiness are all settled inside the open frame. Each event becomes a sentence made from its
 * type, its operation and the two presets it names. The events are drawn in the order in which the
 * host hands them over; nothing here sorts them.
 */
import type { PresetAuditEvent } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import { agentWorkspacesAtom } from "../../state/agents";
import { Badge } from "../../ui/badge";
import { Dialog } from "../../ui/dialog";
import { StatusNotice } from "../../ui/status-notice";

interface AuditDialogProps {
  isOpen: boolean;
  onClose(): void;
}

/** What agents have done with presets, so that nothing of it happens unseen. */
export function AuditDialog({ isOpen, onClose }: AuditDialogProps) {
  return (
    <Dialog
      isOpen={isOpen}
      onClose={onClose}
      title="Agent 对预设的变更"
      description="Agent 按你的要求切换、提议和提交过的变更，最近的在最前。你自己在这里做的修改不列出。"
    >
      <Events />
    </Dialog>
  );
}

function Events() {
  const workspaces = useAtomValue(agentWorkspacesAtom);
  const { value, failure, reload } = useHostData("预设变更记录", desktopAPI.listPresetAuditEvents);
  // A value wins over a failure. Without either, the list counts as still loading.
  if (!value) {
    return failure ? (
      <StatusNotice message={failure} onRetry={reload} />
    ) : (
      <StatusNotice isLoading message="加载中..." />
    );
  }
  if (value.length === 0) return <p className="py-6 text-center text-muted-foreground">Agent 还没有切换或修改过预设</p>;
  // An event carries just the slug, so the name is looked up among the present workspaces and has
  // a fallback for one that is no longer there.
  const workspaceNameOf = ({ workspaceSlug }: PresetAuditEvent) =>
    workspaces.find(({ slug }) => slug === workspaceSlug)?.name ?? "已删除的工作区";
  return (
    <ul className="divide-y divide-border">
      {value.map((event) => (
        <li key={event.eventId} className="flex flex-col gap-1 py-2.5 text-control">
          <p className="flex items-center gap-1.5">
            <span className="min-w-0 one-line">{deedOf(event)}</span>
            {event.elevatesCapabilities && <Badge tone="warning">权限扩大</Badge>}
          </p>
          <p className="text-caption wrap-anywhere text-muted-foreground">
            {new Date(event.timestamp).toLocaleString("zh-CN")} · {workspaceNameOf(event)}
            {event.gains.length > 0 && ` · 新增：${event.gains.join("、")}`}
          </p>
        </li>
      ))}
    </ul>
  );
}

/**
 * A "preset_changed" of operation "default" from A to B reads 已更换工作区默认预设：「A」→「B」. Every other type
 * is worded as a proposal or request.
 */
function deedOf({ type, operation, from, to, fromName, toName }: PresetAuditEvent): string {
  const isDone = type === "preset_changed";
  const target = toName ?? to.presetId;
  if (operation === "update") return `${isDone ? "已修改" : "提议修改"}「${target}」`;
  // Whatever is neither "update" nor "default" is worded as a change of the session's preset.
  const deed = operation === "default" ? "工作区默认预设" : "会话的预设";
  const verb = isDone ? "已更换" : operation === "default" ? "提议更换" : "请求更换";
  return `${verb}${deed}：「${from ? (fromName ?? from.presetId) : "无"}」→「${target}」`;
}
