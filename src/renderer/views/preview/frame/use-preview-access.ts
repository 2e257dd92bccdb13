import type { FileAccess } from "@riziro/shared/messages";
import { useMemo } from "react";
import type { FilePreviewState } from "../../../state";
import { getPreviewAccess } from "./preview-paths";

/** Stays the same object while it says the same: a file that is asked for once more need not be read again. */
export function usePreviewAccess(sessionId: string, state: FilePreviewState): FileAccess;
export function usePreviewAccess(sessionId: string, state: FilePreviewState | undefined): FileAccess | undefined;
export function usePreviewAccess(sessionId: string, state: FilePreviewState | undefined): FileAccess | undefined {
  const access = state ? JSON.stringify(getPreviewAccess(sessionId, state)) : "";
  return useMemo(() => (access ? (JSON.parse(access) as FileAccess) : undefined), [access]);
}
