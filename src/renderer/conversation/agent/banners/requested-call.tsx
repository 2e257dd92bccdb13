/*
 * Shows a person the call that a permission request is about. RequestedCall tries one form after
 * another and returns the first that fits: a command, a plain description, a delegated task, named
 * rows, the raw arguments as JSON, and at last a file with a preview of its change. The order
 * matters, since a later form relies on the earlier ones having been ruled out.
 */
import type { PermissionRequest } from "@riziro/shared/messages";
import { isDescribed, plannedRows, spelledOut, withDates } from "@riziro/shared/permissions";
import { labelOfOwnTool } from "@riziro/shared/product-tools";
import { Fragment } from "react";
import { ChangePreview } from "../../../timeline";
import { useEditLines } from "./use-edit-lines";

/**
 * Also decides which tools get the file view; a tool without an entry here is shown as JSON.
 */
const deeds: Readonly<Record<string, string>> = {
  Read: "读取文件",
  Edit: "编辑文件",
  MultiEdit: "编辑文件",
  Write: "写入文件（如已存在，将被覆盖）",
};
const FEW_LINES = 3;
const block =
  "rounded-md border border-border bg-background px-3 py-2 font-mono text-control whitespace-pre-wrap wrap-anywhere";

/** The way to the working folder is long and says nothing. A path that leaves it again is shown whole. */
function shownPath(path: string, cwd: string): string {
  // What follows cwd must begin with a separator, or a neighbour with the same beginning would
  // pass for inside. With cwd /a/app, /a/app/src/x.ts becomes ./src/x.ts, while /a/app2/x.ts and
  // /a/app/../x.ts stay whole.
  const inside = path.startsWith(cwd) ? path.slice(cwd.length) : "";
  return /^[/\\]/.test(inside) && !inside.split(/[/\\]/).includes("..") ? `.${inside}` : path;
}

/** Exactly what would be done, and nothing of it cut off. */
export function RequestedCall({ request }: { request: PermissionRequest }) {
  const { toolName, command, toolInput, description, cwd } = request;
  // Called before the first return, because hooks must run in the same order on each render,
  // though only the file view uses the result.
  const change = useEditLines(request);
  // Compared with undefined, so that an empty command still takes this form.
  if (command !== undefined) {
    // The end of a long one may lie below what is in sight.
    const lineCount = command.split("\n").length;
    return (
      <>
        {lineCount > FEW_LINES && <p className="text-caption text-muted-foreground">共 {lineCount} 行</p>}
        <pre className={block}>{spelledOut(command)}</pre>
      </>
    );
  }
  if (isDescribed(request) || Object.keys(toolInput).length === 0)
    return <p className="wrap-anywhere">{spelledOut(description)}</p>;
  const { description: task, prompt, subagent_type: _kind, ...rest } = toolInput;
  // The arguments are of unknown type. If either of these is not a string, the call falls through
  // to the forms below.
  if (toolName === "Agent" && typeof task === "string" && typeof prompt === "string") {
    return (
      <>
        <p className="wrap-anywhere">委派子任务：{spelledOut(task)}</p>
        <pre className={block}>{spelledOut(prompt)}</pre>
        {Object.keys(rest).length > 0 && <pre className={block}>{spelledOut(JSON.stringify(rest, null, 2))}</pre>}
      </>
    );
  }
  const rows = plannedRows(request);
  if (rows) {
    return (
      <>
        <p className="wrap-anywhere">{spelledOut(description)}</p>
        <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-control">
          {rows.map(([name, value]) => (
            <Fragment key={name}>
              <dt className="text-muted-foreground">{name}</dt>
              <dd className="whitespace-pre-wrap wrap-anywhere">{spelledOut(value)}</dd>
            </Fragment>
          ))}
        </dl>
      </>
    );
  }
  const { file_path: path, replace_all: replacesAll } = toolInput;
  // Object.hasOwn looks at the table's own entries alone; a tool named toString would otherwise be
  // found on the prototype.
  if (typeof path !== "string" || !Object.hasOwn(deeds, toolName)) {
    return (
      <>
        <p className="wrap-anywhere">{spelledOut(description)}</p>
        <pre className={block}>
          {spelledOut(JSON.stringify(toolInput, labelOfOwnTool(toolName) ? withDates : undefined, 2))}
        </pre>
      </>
    );
  }
  const shown = shownPath(path, cwd);
  // Where the file name begins: 6 for ./src/a.ts, which splits it into ./src/ and a.ts. The
  // pattern also matches an empty end, so the result is never -1.
  const nameStart = shown.search(/[^/\\]*$/);
  return (
    <>
      <p className="break-all" title={path}>
        {deeds[toolName]}
        {replacesAll === true && "（替换每一处）"}：
        <span className="font-mono text-caption text-muted-foreground">{spelledOut(shown.slice(0, nameStart))}</span>
        <span className="font-mono font-medium">{spelledOut(shown.slice(nameStart))}</span>
      </p>
      {toolName !== "Read" && (
        // The banner scrolls as a whole.
        <div className="**:max-h-none">
          <ChangePreview toolName={toolName} input={change} />
        </div>
      )}
    </>
  );
}
