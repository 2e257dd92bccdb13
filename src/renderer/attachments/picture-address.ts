import type { ChatAttachment } from "@riziro/shared/conversations";
import { useEffect, useState } from "react";
import { desktopAPI } from "../lib/desktop-api";
import { isHeld, readHeldFile } from "./held-files";

/** As much of a file as it takes to show it. The host decides whether the path may be read. */
export type ShownAttachment = Pick<ChatAttachment, "localPath" | "filename" | "mediaType">;

/** Messages come and go as the reader scrolls; the pictures seen last are there at once when theirs returns. */
const KEPT_CHARACTERS = 64 * 1024 * 1024;
const addresses = new Map<string, string>();

function keep(localPath: string, address: string): void {
  addresses.set(localPath, address);
  let room = KEPT_CHARACTERS;
  for (const [path, kept] of [...addresses].reverse()) {
    room -= kept.length;
    if (room < 0) addresses.delete(path);
  }
}

/** Undefined while the picture is read, null when it cannot be. */
export function usePictureAddress({ localPath, mediaType }: ShownAttachment): string | null | undefined {
  const [read, setRead] = useState<{ localPath: string; address: string | null } | undefined>(() => {
    const address = addresses.get(localPath);
    return address ? { localPath, address } : undefined;
  });
  const isRead = read?.localPath === localPath;

  useEffect(() => {
    if (isRead) return;
    let isCurrent = true;
    (isHeld(localPath) ? readHeldFile(localPath) : desktopAPI.readAttachment(localPath)).then(
      (data) => {
        const address = `data:${mediaType};base64,${data}`;
        keep(localPath, address);
        if (isCurrent) setRead({ localPath, address });
      },
      (error: unknown) => {
        console.error("[MessageAttachmentImage] 读取附件失败:", error);
        if (isCurrent) setRead({ localPath, address: null });
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [isRead, localPath, mediaType]);

  return isRead ? read.address : undefined;
}
