/*
 * Shows the text of an attachment in a dialog and, if the caller wants it, hands that text back
 * for editing. The content comes from the held files or from the host, depending on the path, and
 * is decoded from base64. Until it is there the text is null, and a notice shows either the
 * loading or the failure.
 */
import type { ChatAttachment } from "@riziro/shared/conversations";
import { isHeld } from "@riziro/shared/waiting-messages";
import { useCallback } from "react";
import { desktopAPI } from "../lib/desktop-api";
import { textOfBase64 } from "../lib/base64";
import { useHostData } from "../lib/use-host-data";
import { Button } from "../ui/button";
import { Dialog } from "../ui/dialog";
import { StatusNotice } from "../ui/status-notice";
import { readHeldFile } from "./held-files";

/**
 * Limits only what is drawn, in UTF-16 units. The button still hands over the whole text.
 */
const MOST_SHOWN = 100_000;

interface TextPreviewDialogProps {
  attachment: ChatAttachment;
  isOpen: boolean;
  onClose(): void;
  /** Puts the words where they can be changed, and the file away. */
  onTakeText?(text: string): void;
}

/** What stands in a text that is about to be sent. */
export function TextPreviewDialog({ attachment, isOpen, onClose, onTakeText }: TextPreviewDialogProps) {
  const { localPath, filename } = attachment;
  // The callback keeps its identity until the path changes, so a new render alone does not make a
  // new loader.
  const load = useCallback(
    async () =>
      textOfBase64(await (isHeld(localPath) ? readHeldFile(localPath) : desktopAPI.readAttachment(localPath))),
    [localPath],
  );
  const { value: text, failure } = useHostData("附件", load);
  return (
    <Dialog
      isOpen={isOpen}
      onClose={onClose}
      title={filename}
      size="large"
      actions={onTakeText && text !== null && <Button onClick={() => onTakeText(text)}>放回输入框</Button>}
    >
      {text === null ? (
        <StatusNotice isLoading={!failure} message={failure ?? "正在读取…"} />
      ) : (
        <>
          <pre className="font-sans text-control wrap-anywhere whitespace-pre-wrap select-text">
            {text.slice(0, MOST_SHOWN)}
          </pre>
          {text.length > MOST_SHOWN && (
            <p className="pt-2 text-caption text-muted-foreground">只显示了开头，发送的是全部内容。</p>
          )}
        </>
      )}
    </Dialog>
  );
}
