import { use } from "react";
import { FileLink, PictureSessionContext } from "../../attachments";
import { changesFiles } from "./file-change";
import { pathOf, type ToolCall } from "./tool-call";

/** Shows the file of a call without opening the call's card. It is there while the reader is at the row. */
export function FilePreviewChip({ call: { toolName, input, isError } }: { call: ToolCall }) {
  const sessionId = use(PictureSessionContext);
  const path = pathOf(input);
  const isEdited = changesFiles(toolName);
  if (!sessionId || !path || isError || !(isEdited || toolName === "Read")) return null;
  return (
    <FileLink
      sessionId={sessionId}
      path={path}
      isEdited={isEdited}
      className="shrink-0 px-1 text-caption opacity-0 transition-opacity group-hover/row:opacity-100 focus-visible:opacity-100"
    >
      预览
    </FileLink>
  );
}
