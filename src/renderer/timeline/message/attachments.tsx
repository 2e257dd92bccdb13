/*
 * Shows the attachments of a message, with images above and all other files as chips below. Each
 * image reads its own data through the desktop API and moves from a placeholder to either the
 * picture or a chip that says the file is lost.
 */
import type { ChatAttachment } from "@riziro/shared/messages";
import { FileText, FileX } from "lucide-react";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";

/**
 * isSingle counts files too: one image beside one document gets the fixed square, and only an
 * image that is alone gets the larger limits.
 */
export function MessageAttachments({ attachments }: { attachments: readonly ChatAttachment[] }) {
  const images = attachments.filter(({ mediaType }) => mediaType.startsWith("image/"));
  const files = attachments.filter((attachment) => !images.includes(attachment));
  return (
    <div className="flex flex-col gap-2">
      {images.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {images.map((image) => (
            <AttachmentImage key={image.id} attachment={image} isSingle={attachments.length === 1} />
          ))}
        </div>
      )}
      {files.length > 0 && (
        <ul aria-label="附件" className="flex flex-wrap gap-2">
          {files.map(({ id, filename }) => (
            <li key={id} className={chip} title={filename}>
              <FileText aria-hidden className="size-4 shrink-0 text-muted-foreground" />
              {filename.length > 20 ? `${filename.slice(0, 17)}...` : filename}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

const chip = "flex max-w-full items-center gap-1.5 rounded-md border border-border bg-field px-2.5 py-1.5 text-control";

function AttachmentImage({ attachment, isSingle }: { attachment: ChatAttachment; isSingle: boolean }) {
  const { localPath, mediaType, filename } = attachment;
  // Null until the first read ends; a null address means that the read failed. The path is kept
  // with the result so that a picture read for an earlier path is not taken for the present one.
  const [picture, setPicture] = useState<{ path: string; address: string | null } | null>(null);

  useEffect(() => {
    // Cleared when the path or type changes or the image goes away, so a slow read that ends late
    // cannot overwrite a newer result. Its error is still logged.
    let isCurrent = true;
    desktopAPI.readAttachment(localPath).then(
      (data) => isCurrent && setPicture({ path: localPath, address: `data:${mediaType};base64,${data}` }),
      (error: unknown) => {
        console.error("[MessageAttachmentImage] 读取附件失败:", error);
        if (isCurrent) setPicture({ path: localPath, address: null });
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [localPath, mediaType]);

  // Also true in the render right after a path change, before the effect has run, so the old
  // picture does not appear under the new name.
  if (picture?.path !== localPath) {
    return <span className={`w-70 max-w-full rounded-md bg-muted ${isSingle ? "h-50" : "h-70"}`} />;
  }
  if (picture.address === null) {
    return (
      <span className={`${chip} border-dashed text-muted-foreground`} title={`附件文件已丢失：${localPath}`}>
        <FileX aria-hidden className="size-4 shrink-0" />
        {filename}
        <span>文件已丢失</span>
      </span>
    );
  }
  const look = isSingle ? "max-h-[min(500px,50vh)] max-w-[min(500px,100%)]" : "size-70 max-w-full object-cover";
  return <img src={picture.address} alt={filename} draggable={false} className={`rounded-md ${look}`} />;
}
