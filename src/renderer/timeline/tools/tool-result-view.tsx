/*
 * Chooses the card in which a tool's answer is shown, and whether a call has a card at all. The
 * order of the checks matters: shells, plans and questions handle their own errors, then other
 * errors are shown as text, and the views for single tools come after that. Results that cannot be
 * read as the expected form fall back to a generic view with pictures and either a small table or
 * folded text.
 */
import { useMemo } from "react";
import { InlinePicture, MessageAttachments } from "../../attachments";
import { FilePathChip } from "../files/file-path-chip";
import { decisionOn, hasFailed, shownResultOf } from "./call-outcome";
import { ChildSessions, childSessionsIn } from "./child-sessions";
import { FileLines, GlobResultView, GrepResultView, ReadResultView } from "./file-cards";
import { changesFiles, fileChangeOf } from "./file-change";
import { OutputCollapse } from "./output-collapse";
import { BashOutputView, cardPadding, plainLook, PlainOutput } from "./plain-output";
import { parseKeyValueRows } from "./read-result";
import { SubAgentView } from "./sub-agent-card";
import { PlanView, QuestionsView } from "./talk-cards";
import { TaskDetailView, TaskListView } from "./task-cards";
import { parseTaskDetailText, parseTaskList } from "./task-results";
import { pathOf, recordsField, textField, type ToolCall } from "./tool-call";
import { isShell } from "./tool-display";
import { WebFetchResultView, WebSearchResultView } from "./web-cards";

/**
 * The frame is put on by the row around the whole card, so the views in this module bring just
 * their padding.
 */
export const toolCard = "overflow-clip rounded-md border border-border bg-field select-text";

/** Some calls say enough before they have a result, or without ever getting one. */
export function hasCard({ toolName, input, result, images, inlineImages }: ToolCall): boolean {
  // A question call whose list is missing or empty has nothing to show until a result arrives.
  const asks = toolName === "AskUserQuestion" && recordsField(input, "questions").length > 0;
  // The plan is looked for in the input of any tool, not just the one that submits plans.
  const isTelling = isShell(toolName) || changesFiles(toolName) || asks || textField(input, "plan") !== "";
  return isTelling || Boolean(result || images?.length || inlineImages?.length);
}

/** What a tool has answered, in the form that suits the tool. What has no form that is known is shown as it is. */
export function ToolResultView({ call }: { call: ToolCall }) {
  const { toolName, input, isError } = call;
  // Most views get this text, while the generic view and the file change read the call's own
  // result.
  const result = shownResultOf(call);
  // Stands before the error check so that a failed command keeps its command line and output
  // together; the view is told of the failure.
  if (isShell(toolName)) {
    const command = textField(input, "command");
    return <BashOutputView id={call.id} command={command} result={result} hasFailed={hasFailed(call)} />;
  }
  // The input's plan comes first, then the one in the stored details. Without either, the call
  // goes on to the checks below like any other.
  const plan = toolName === "ExitPlanMode" && (textField(input, "plan") || textField(call.details, "plan"));
  if (plan) return <PlanView plan={plan} objection={isError ? result : undefined} />;
  // Comes before the error check, because a question that was stopped must still show its choices.
  if (toolName === "AskUserQuestion") return <QuestionsView call={call} result={result} />;
  // An error that stems from a decision, such as a refusal by the person, is not presented as a
  // failure.
  if (isError) return <PlainOutput text={result} isError={!decisionOn(call)} />;
  if (changesFiles(toolName)) return <FileChangeView call={call} />;
  // The views below take text and would drop the pictures, so a Read that returned an image goes
  // to the generic view.
  if (call.images?.length || call.inlineImages?.length) return <GenericToolResultView call={call} />;
  switch (toolName) {
    case "Read":
      return <ReadResultView input={input} result={result} />;
    case "Grep":
      return <GrepResultView input={input} result={result} />;
    case "Glob":
      return <GlobResultView input={input} result={result} />;
    case "web_search":
    case "WebSearch":
      return <WebSearchResultView result={result} />;
    case "WebFetch":
      return <WebFetchResultView result={result} />;
    case "Agent":
    case "Task":
      return <SubAgentView call={call} />;
    // A text in which no task is found is shown as it came rather than as an empty card.
    case "TaskGet": {
      const task = parseTaskDetailText(result);
      return task ? <TaskDetailView task={task} /> : <GenericToolResultView call={call} />;
    }
    case "TaskList": {
      const tasks = parseTaskList(result);
      return tasks.length > 0 ? <TaskListView tasks={tasks} /> : <GenericToolResultView call={call} />;
    }
    default: {
      // Child sessions are sought in collaboration tools alone; an empty list leads to the generic
      // view.
      const children = toolName.startsWith("mcp__collaboration__") ? childSessionsIn(result) : [];
      if (children.length === 0) return <GenericToolResultView call={call} />;
      return (
        <div className={cardPadding}>
          <ChildSessions reports={children} />
        </div>
      );
    }
  }
}

function FileChangeView({ call }: { call: ToolCall }) {
  const { lines } = fileChangeOf(call);
  const path = pathOf(call.input);
  // Changed lines are shown even while the call is running; the sentence below serves calls that
  // have none.
  if (lines.length > 0) return <FileLines path={path} lines={lines} isEdited />;
  // Until the call is done, the path stands in place of this message, so nothing is reported as
  // written too early.
  const done =
    call.toolName === "Write" ? <>已写入 {path ? <FilePathChip path={path} /> : "文件"}</> : call.result || "编辑成功";
  return (
    <p className={`${cardPadding} text-control wrap-anywhere text-muted-foreground`}>{call.isDone ? done : path}</p>
  );
}

/** One runtime tells the model where it keeps a copy of a picture. */
const pictureRemark = /^\[Image: source: .*\]\n?/gm;

function GenericToolResultView({ call: { images = [], inlineImages = [], ...call } }: { call: ToolCall }) {
  // The remark is removed only when the picture itself is on show; otherwise it stays as the trace
  // of it. "[Image: source: a.png]" and its line break vanish, the text after them stays.
  const result = inlineImages.length > 0 ? call.result?.replace(pictureRemark, "") : call.result;
  return (
    <div className={`${cardPadding} flex flex-col items-start gap-2`}>
      {images.length > 0 && <MessageAttachments attachments={images} />}
      {inlineImages.map((address, index) => (
        <InlinePicture key={index} address={address} name="图片" />
      ))}
      {result && (
        <div className="w-full">
          <ResultText result={result} />
        </div>
      )}
    </div>
  );
}

function ResultText({ result }: { result: string }) {
  // Parsing is repeated only when the text changes. The hook must stay above the early return, so
  // that it runs on every render.
  const rows = useMemo(() => parseKeyValueRows(result), [result]);
  if (!rows) {
    // Lines are not counted for folding here, since the box has a maximum height and scrolls by
    // itself.
    return (
      <OutputCollapse
        content={result}
        foldByLines={false}
        renderContent={(text) => <pre className={`${plainLook} max-h-100 overflow-y-auto`}>{text}</pre>}
      />
    );
  }
  return (
    <table className="font-mono text-caption">
      <tbody>
        {rows.map(([key, value]) => (
          <tr key={key} className="align-top">
            <th scope="row" className="max-w-48 truncate py-0.5 pr-4 text-start font-normal text-muted-foreground">
              {key}
            </th>
            <td className="py-0.5 wrap-anywhere whitespace-pre-wrap">{value}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}
