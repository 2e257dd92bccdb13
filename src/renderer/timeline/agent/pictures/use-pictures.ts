/*
 * Holds a session's image generation records as a map by tool call id, and declares the context
 * that hands them down. An update event carries nothing over by itself: it makes followHost load
 * the whole list again, which then replaces the map.
 */
import type { ImageGenerationRecord } from "@riziro/shared/messages";
import { createContext, useEffect, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { followHost } from "../../../lib/follow-host";

type Pictures = ReadonlyMap<string, ImageGenerationRecord>;

/** The pictures that the session's agent has ordered, by the call that ordered each. */
export const PicturesContext = createContext<Pictures>(new Map());

export function usePictures(sessionId: string): Pictures {
  const [pictures, setPictures] = useState<Pictures>(new Map());
  useEffect(
    () =>
      followHost<readonly ImageGenerationRecord[]>({
        name: "图片生成记录",
        isOfSession: true,
        load: () => desktopAPI.listImageGenerations(sessionId),
        subscribe: (_, reload) =>
          desktopAPI.onAgentStreamEvent(({ sessionId: id, payload }) => {
            // Events of other sessions and of other kinds arrive here too and must not cause a
            // reload.
            const isNews = payload.kind === "riziro_event" && payload.event.type === "image_generation_updated";
            if (id === sessionId && isNews) reload();
          }),
        // If two records name the same call, the later one in the list wins.
        take: (records) => setPictures(new Map(records.map((record) => [record.toolCallId, record]))),
      }),
    [sessionId],
  );
  return pictures;
}
