/*
 * Reads the file that a requested edit names and adds start_line to each edit whose old text is
 * found in it. Until the content is there, the arguments are passed on unchanged.
 */
import { isRecord } from "@riziro/shared";
import type { PermissionRequest } from "@riziro/shared/messages";
import { useCallback, useMemo } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";

function withLine(edit: unknown, content: string): unknown {
  if (!isRecord(edit)) return edit;
  const text = edit.old_string ?? edit.oldText;
  // The first occurrence counts. An empty text would be found at 0 and is therefore treated as not
  // found.
  const place = typeof text === "string" && text ? content.indexOf(text) : -1;
  // Lines count from 1: if two full lines stand before the text, the slice splits into three parts
  // and start_line is 3.
  return place < 0 ? edit : { ...edit, start_line: content.slice(0, place).split("\n").length };
}

/** The arguments of a requested edit, with the lines at which it would happen once its file has been read. */
export function useEditLines({ sessionId, toolInput }: PermissionRequest): unknown {
  // With neither an old text nor a list of edits there is nothing to look for, so path stays
  // undefined and load reads no file.
  const path = toolInput.old_string || toolInput.edits ? toolInput.file_path : undefined;
  const load = useCallback(
    async () => (typeof path === "string" ? desktopAPI.resolveAndReadFile(path, { sessionId }) : null),
    [path, sessionId],
  );
  const content = useHostData("编辑位置", load).value?.content;
  return useMemo(() => {
    if (content === undefined) return toolInput;
    const { edits } = toolInput;
    if (!Array.isArray(edits)) return withLine(toolInput, content);
    return { ...toolInput, edits: edits.map((edit) => withLine(edit, content)) };
  }, [toolInput, content]);
}
