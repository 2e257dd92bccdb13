import type { ChatAttachment } from "@riziro/shared/conversations";
import { isHeld } from "@riziro/shared/waiting-messages";
import { createContext, use, useEffect, useState } from "react";
import { desktopAPI } from "../lib/desktop-api";
import { readHeldFile } from "./held-files";

/** As much of a file as it takes to show it. The host decides whether the path may be read. */
export type ShownAttachment = Pick<ChatAttachment, "localPath" | "filename" | "mediaType" | "problem">;

/** The agent session whose messages are shown. The host reads from its folders, and from no other session's. */
export const PictureSessionContext = createContext<string | undefined>(undefined);

/** Where relative paths in a text begin, before the session's own folders: for a document that is its folder. */
export const BasePathsContext = createContext<readonly string[]>([]);

/** Messages come and go as the reader scrolls; the pictures seen last are there at once when theirs returns. */
const KEPT_CHARACTERS = 64 * 1024 * 1024;
const addresses = new Map<string, string>();

function keep(key: string, address: string): void {
  addresses.set(key, address);
  let room = KEPT_CHARACTERS;
  for (const [other, kept] of [...addresses].reverse()) {
    room -= kept.length;
    if (room < 0) addresses.delete(other);
  }
}

/** Undefined while the picture is read, null when it cannot be. */
export function usePictureAddress(
  { localPath, mediaType }: ShownAttachment,
  failure = "[MessageAttachmentImage] 读取附件失败:",
): string | null | undefined {
  const sessionId = use(PictureSessionContext);
  const key = `${sessionId ?? ""}:${localPath}`;
  const [read, setRead] = useState<{ key: string; address: string | null } | undefined>(() => {
    const address = addresses.get(key);
    return address ? { key, address } : undefined;
  });
  const isRead = read?.key === key;

  useEffect(() => {
    if (isRead) return;
    let isCurrent = true;
    (isHeld(localPath) ? readHeldFile(localPath) : desktopAPI.readAttachment(localPath, sessionId)).then(
      (data) => {
        const address = `data:${mediaType};base64,${data}`;
        keep(key, address);
        if (isCurrent) setRead({ key, address });
      },
      (error: unknown) => {
        console.error(failure, error);
        if (isCurrent) setRead({ key, address: null });
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [isRead, key, localPath, mediaType, sessionId, failure]);

  return isRead ? read.address : undefined;
}
