import { useMemo } from "react";
import { isErrorLine, plainOutput } from "./file-results";
import { OutputCollapse } from "./output-collapse";

export const cardPadding = "px-3 py-2.5";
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

/** A command, and what it has written once it has ended. */
export function BashOutputView({ command, result }: { command: string; result: string | undefined }) {
  const output = useMemo(() => result && plainOutput(result), [result]);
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
            renderContent={(shown) => (
              <pre className={plainLook}>
                {shown.split(/(?<=\n)/).map((line, index) =>
                  isErrorLine(line) ? (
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
