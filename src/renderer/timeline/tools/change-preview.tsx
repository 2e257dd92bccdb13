/*
 * Shows what a call would change in a file from its input alone, drawn with the same `FileLines`
 * as a finished read.
 */
import { useMemo } from "react";
import { legibleName } from "../../lib/paths";
import { FileLines } from "./file-cards";
import { fileChangeOf } from "./file-change";
import { pathOf } from "./tool-call";
import { toolCard } from "./tool-result-view";

export interface ChangePreviewProps {
  /** "Edit", "MultiEdit" or "Write". */
  toolName: string;
  input: unknown;
}

export default function LoadedChangePreview({ toolName, input }: ChangePreviewProps) {
  // There is no result to give yet, hence the open call with an empty id.
  const { lines } = useMemo(
    () => fileChangeOf({ id: "", toolName, input, isDone: false, isError: false }),
    [toolName, input],
  );
  return (
    <div className={toolCard}>
      <FileLines path={legibleName(pathOf(input))} lines={lines} />
    </div>
  );
}
