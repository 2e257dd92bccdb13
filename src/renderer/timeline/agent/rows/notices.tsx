/*
 * Draws the rows that stand apart from ordinary prompts and answers: system events, goal edits and
 * tasks that reached the agent from elsewhere. A system message is sorted by its subtype, and a
 * trigger becomes either one line about a single task or the full card on where the task came
 * from. The card reads normalized provenance and returned child sessions, and decides from them
 * its title, its origin and whether prompt and files are shown. Source sessions and automations
 * are looked up in shared atoms at render time, so a source that can't be found keeps its line but
 * loses its button.
 */
import { systemStatusLabel, userMessageTitleText } from "@riziro/shared/transcripts";
import type { SDKMessage, SDKSystemMessage, SDKUserMessage } from "@riziro/shared/agent-messages";
import { isRecord } from "@riziro/shared";
import type { TaskReturnReference } from "@riziro/shared/messages";
import { normalizeMessageProvenance, type ActorType, type MessageSourceType } from "@riziro/shared/provenance";
import { useAtomValue, useSetAtom } from "jotai";
import { BellRing, Target, Workflow } from "lucide-react";
import { use, type ReactNode } from "react";
import { MessageAttachments, PictureSessionContext } from "../../../attachments";
import { goalChangesIn } from "../../../goals";
import { useOpenSession } from "../../../state";
import { agentSessionsByIdAtom, shownTaskOutputAtom } from "../../../state/agents";
import { automationsAtom, showAutomationAtom } from "../../../state/automations";
import { Badge } from "../../../ui/badge";
import { Button } from "../../../ui/button";
import { Notice } from "../../../ui/notice";
import { CollapsibleText } from "../../message/collapsible-bubble";
import { formatMessageTime } from "../../message/message-time";
import { toolDisplay } from "../../tools/tool-display";
import { ChildSessions } from "../../tools/child-sessions";
import { parseUserPromptParts } from "../model/prompt-parts";
import { InterruptionMark } from "../turn/turn-view";

/** What stands between turns. */
export function SystemNotice({ message }: { message: SDKSystemMessage }) {
  // The label falls back to an empty string because the denied-permission notice takes its title
  // as a plain string.
  const label = systemStatusLabel(message) ?? "";
  switch (message.subtype) {
    case "task_trigger":
      // With a task id the row needs one line and a way to the output; without one, or with an
      // empty one, the provenance card has to explain the trigger.
      return message.task_id ? (
        <TaskEndNotice taskId={message.task_id} text={message.message} />
      ) : (
        <TaskTriggerNotice message={message} />
      );
    case "compact_boundary":
      return <Divider>{label}</Divider>;
    case "compact_noop":
      // An empty message gets the fallback words as well, not just an absent one.
      return <Notice>{message.message || "暂时无需压缩"}</Notice>;
    case "interruption_record":
      return (
        <div className="-mx-1">
          <InterruptionMark>{label}</InterruptionMark>
        </div>
      );
    case "permission_denied":
      return <PermissionDeniedNotice message={message} title={label} />;
    default:
      // Every subtype without a case of its own lands here, so a newly added one shows up as a
      // warning until it is given a branch.
      return <Notice tone="warning">{label}</Notice>;
  }
}

/**
 * The rules on both sides are pseudo-elements that share the free width. Direct child elements are
 * forced to icon size, which is what shrinks the spinner that the run status passes in; bare text
 * is no element and keeps its size.
 */
export function Divider({ children }: { children: ReactNode }) {
  return (
    <div className="flex h-6 items-center gap-3 before:flex-1 before:border-t before:border-border after:flex-1 after:border-t after:border-border">
      <span className="flex items-center gap-1.5 text-caption text-muted-foreground *:size-3.5">{children}</span>
    </div>
  );
}

/** What the person has changed in the goal's editor. */
export function GoalUpdateNotice({ message }: { message: SDKUserMessage }) {
  const changes = goalChangesIn(message);
  return (
    <div className="flex items-start gap-2 text-control text-muted-foreground">
      <Target aria-hidden className="mt-0.5 size-4 shrink-0" />
      <div className="min-w-0 select-text">
        {changes.map((change) => (
          <p key={change} className="wrap-anywhere whitespace-pre-wrap">
            {change}
          </p>
        ))}
      </div>
    </div>
  );
}

/** The end of a background task, which has woken the agent. */
function TaskEndNotice({ taskId, text }: { taskId: string; text: string | undefined }) {
  // The output is addressed by session and task together, so outside a session the line stays but
  // the button is left out.
  const sessionId = use(PictureSessionContext);
  const show = useSetAtom(shownTaskOutputAtom);
  return (
    <p className="flex items-center gap-1.5 text-control text-muted-foreground">
      <BellRing aria-hidden className="size-4 shrink-0" />
      <span className="truncate">{text}</span>
      {sessionId && (
        <Button size="small" kind="quiet" onClick={() => show({ sessionId, taskId, title: text })}>
          查看输出
        </Button>
      )}
    </p>
  );
}

function PermissionDeniedNotice({ message, title }: { message: SDKSystemMessage; title: string }) {
  // Only the tool's name goes to toolDisplay, with an empty input, so the badge can't mention
  // arguments. The reason gets its own line only when it differs from the text, or the same
  // sentence would stand there twice.
  const { tool_name: toolName, message: text, decision_reason: reason } = message;
  return (
    <Notice tone="warning" title={title}>
      <p className="flex flex-wrap items-center gap-x-2 select-text">
        {toolName && <Badge>{toolDisplay({ toolName, input: {} }).deed}</Badge>}
        {text}
      </p>
      {reason && reason !== text && <p className="text-caption select-text">{reason}</p>}
    </Notice>
  );
}

/**
 * A full Record, so the type checker asks for a title here as soon as ActorType gains a member.
 */
const titles: Record<ActorType, string> = {
  user: "用户输入",
  agent: "Agent 任务交接",
  automation: "定时任务触发",
  external: "外部请求",
  system: "系统任务接续",
  unknown: "未知来源",
};

/**
 * Partial on purpose of use: a source type without an entry yields undefined and no origin line.
 * Sessions and automations are told by their own lines with a button instead.
 */
const origins: Partial<Record<MessageSourceType, string>> = {
  task: "来自上级任务",
  request: "来自外部请求",
  message: "关联到来源消息",
};

/**
 * Checks the field at run time: anything but an array counts as no returns, and entries that
 * aren't records with a string sessionId are dropped. The callers can therefore decide by length
 * alone.
 */
function returnsIn({ _taskReturnReferences: references }: SDKMessage): TaskReturnReference[] {
  return Array.isArray(references)
    ? references.filter((each): each is TaskReturnReference => isRecord(each) && typeof each.sessionId === "string")
    : [];
}

/** Where a task came from that the person did not write; of a relayed prompt, its files and words too. */
export function TaskTriggerNotice({ message }: { message: SDKMessage }) {
  // Without usable provenance both names are undefined, and the fallbacks below take over.
  const { author, source } = normalizeMessageProvenance(message._provenance) ?? {};
  const returned = returnsIn(message);
  // The message holds their reports too, for the agent.
  const prompt = returned.length > 0 ? "" : userMessageTitleText(message);
  const files = returned.length > 0 ? [] : parseUserPromptParts(message).files;
  // A user message without an author counts as scheduled even when no source is named. A system
  // message in the same state doesn't, and ends up with the title "历史任务来源".
  const isScheduled = source?.type === "automation" || (!author && message.type === "user");
  const isAsking = returned.some(({ status }) => status === "running");
  // Returned sessions outrank everything else, then the schedule, then the author. With two
  // references of which one is "running", isAsking is true and the title reads "子会话提问"; with none
  // running it is "子会话返回".
  const title =
    returned.length > 0
      ? isAsking
        ? "子会话提问"
        : "子会话返回"
      : isScheduled
        ? titles.automation
        : author
          ? titles[author.type]
          : "历史任务来源";
  // For a source of type "run" the session is found through the agent that wrote the message, so
  // author.id is taken and not source.id.
  const fromRun = source?.type === "run" && author?.type === "agent" ? author.id : undefined;
  const sessionId = source?.type === "session" ? source.id : fromRun;
  // This line is the last resort and is drawn only if no session id was found. The complaint about
  // missing provenance needs source, author and prompt all to be absent; otherwise the expression
  // is false or undefined, and nothing is drawn.
  const origin =
    returned.length > 0
      ? undefined
      : source
        ? origins[source.type]
        : !author && !prompt && "此历史来源记录缺少可验证的来源信息。";
  return (
    <section className="flex flex-col gap-1.5 rounded-md border border-border px-3 py-2.5 text-control">
      <header className="flex items-center gap-2 font-medium">
        <Workflow aria-hidden className="size-4 text-muted-foreground" />
        {title}
        {message._createdAt !== undefined && (
          <time className="ml-auto text-caption font-normal text-muted-foreground tabular-nums">
            {formatMessageTime(message._createdAt)}
          </time>
        )}
      </header>
      {sessionId ? <SourceSession id={sessionId} /> : origin && <p className="text-muted-foreground">{origin}</p>}
      {source?.type === "automation" && source.id && <SourceAutomation id={source.id} />}
      {returned.length > 0 && <ChildSessions reports={returned} />}
      {files.length > 0 && <MessageAttachments attachments={files} />}
      {prompt && <CollapsibleText id={`${message.uuid}:task`}>{prompt}</CollapsibleText>}
    </section>
  );
}

function SourceSession({ id }: { id: string }) {
  // The map is read on each render, so the title follows a rename, and a session missing from the
  // map turns the line into "来源会话不可访问".
  const session = useAtomValue(agentSessionsByIdAtom).get(id);
  const openSession = useOpenSession();
  return (
    <p className="flex flex-wrap items-center gap-x-2 text-muted-foreground">
      {session ? `来自会话「${session.title}」` : "来源会话不可访问"}
      {session && (
        <Button size="small" kind="quiet" onClick={() => void openSession("agent", id, session.title)}>
          查看来源会话
        </Button>
      )}
    </p>
  );
}

function SourceAutomation({ id }: { id: string }) {
  // While the atom holds no list, the lookup gives undefined and the line reads the same as for an
  // automation that isn't in the list.
  const automation = useAtomValue(automationsAtom)?.find((one) => one.id === id);
  const show = useSetAtom(showAutomationAtom);
  return (
    <p className="flex flex-wrap items-center gap-x-2 text-muted-foreground">
      {automation ? `来自定时任务「${automation.name}」` : "来源定时任务不可访问"}
      {automation && (
        <Button size="small" kind="quiet" onClick={() => show(id)}>
          查看定时任务
        </Button>
      )}
    </p>
  );
}
