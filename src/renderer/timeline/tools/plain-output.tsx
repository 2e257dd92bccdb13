/*
 * Renders text that tools and commands have written. Finished or full output goes through
 * `OutputCollapse`, which decides how much is passed back to be drawn; the running view instead
 * cuts its own short tail. Both command views read what has arrived under the call's id and strip
 * terminal codes with `plainOutput` before anything is split into lines.
 */
import { useMemo } from "react";
import { useCommandOutput } from "../../state/agents";
import { isErrorLine, plainOutput } from "./file-results";
import { OutputCollapse } from "./output-collapse";

export const cardPadding = "px-3 py-2.5";
/**
 * Keeps line breaks and blanks as written, yet wraps long lines; the views below rely on that when
 * they put raw text into a `pre`.
 */
export const plainLook = "font-mono text-caption wrap-anywhere whitespace-pre-wrap";

export function PlainOutput({ text, isError = false }: { text: string; isError?: boolean }) {
  return (
    <div className={cardPadding}>
      <OutputCollapse
        content={text}
        renderContent={(shown) => <pre className={`${plainLook} ${isError ? "text-danger" : ""}`}>{shown}</pre>}
      />
    </div>
  );
}

interface BashOutputViewProps {
  id: string;
  command: string;
  result: string | undefined;
  /**
   * Colours every line as an error. Otherwise `isErrorLine` picks them out one by one.
   */
  hasFailed: boolean;
}

/** A command, and what it has written so far. */
export function BashOutputView({ id, command, result, hasFailed }: BashOutputViewProps) {
  const arrived = useCommandOutput(id);
  // An empty result counts as none, so output that arrived during the run stays in view when the
  // result brings no text.
  const output = useMemo(() => plainOutput(result || (arrived ?? "")), [result, arrived]);
  return (
    <>
      <pre className={`${plainLook} max-h-50 overflow-y-auto bg-field-hover px-3 py-1.5`}>
        <span className="text-muted-foreground select-none">$ </span>
        {command}
      </pre>
      {output && (
        <div className={`${cardPadding} border-t border-border`}>
          <OutputCollapse
            content={output}
            revealStep={50}
            showsEnd
            renderContent={(shown) => (
              <pre className={plainLook}>
                {shown.split(/(?<=\n)/).map((line, index) =>
                  hasFailed || isErrorLine(line) ? (
                    <span key={index} className="text-danger">
                      {line}
                    </span>
                  ) : (
                    line
                  ),
                )}
              </pre>
            )}
          />
        </div>
      )}
    </>
  );
}

const lastLines = 6;

/** The last that a running command has written, below its line. */
export function RunningOutput({ id }: { id: string }) {
  const arrived = useCommandOutput(id);
  // Cleaning comes before cutting: trailing blank lines and overwritten progress would otherwise
  // use up some of the six places.
  const lines = useMemo(
    () =>
      plainOutput(arrived ?? "")
        .split("\n")
        .slice(-lastLines),
    [arrived],
  );
  // Has to stay below the hooks, which React needs to run in the same order on every render.
  if (!arrived) return null;
  return (
    <pre
      aria-label="命令的输出"
      className="mb-1 ml-5.5 overflow-hidden border-l-2 border-border pl-2.5 font-mono text-caption text-muted-foreground"
    >
      {lines.map((line, index) => (
        <span key={index} className="block truncate">
          {line || " "}
        </span>
      ))}
    </pre>
  );
}
