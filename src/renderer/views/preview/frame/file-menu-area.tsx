import { useState, type ReactNode } from "react";
import { flushSync } from "react-dom";
import { FileMenuItems } from "../../../attachments";
import type { FilePreviewState } from "../../../state";
import { isEditable } from "../../../state/keys";
import { ContextMenu } from "../../../ui/menu";
import type { PreviewViewProps } from "../preview-view";

interface FileMenuAreaProps extends Pick<PreviewViewProps, "filePath" | "access"> {
  sessionId: string;
  /** As it is shown here: with its changes, or only to read. */
  state: FilePreviewState;
  children: ReactNode;
}

/** A right click on what is shown opens the menu of the file, unless it means selected text or a thing in the file. */
export function FileMenuArea({ filePath, access, sessionId, state, children }: FileMenuAreaProps) {
  const [isForText, setIsForText] = useState(false);
  return (
    <ContextMenu
      isDisabled={isForText}
      trigger={
        <div
          // Before the menu hears of it.
          onContextMenuCapture={({ target, currentTarget }) =>
            flushSync(() => setIsForText(isEditable(target) || hasSelectedText(currentTarget)))
          }
          className="h-full"
        >
          {children}
        </div>
      }
    >
      <FileMenuItems path={filePath} access={access} sessionId={sessionId} preview={state} />
    </ContextMenu>
  );
}

function hasSelectedText(area: Element): boolean {
  const selection = getSelection();
  return selection !== null && selection.toString() !== "" && selection.containsNode(area, true);
}
