/*
 * Reads preview options from a value of unknown shape, checking each field by itself, so one bad
 * field leaves the others usable.
 */
import { isRecord } from "@riziro/shared";
import type { PreviewScope } from "@riziro/shared/messages";

interface PreviewOptions {
  /**
   * Counted from 1: 0, -1 and 2.5 become undefined.
   */
  page?: number | undefined;
  scope?: PreviewScope | undefined;
  /**
   * One longer than 200 is dropped whole, not cut.
   */
  previousRevision?: string | undefined;
  mode?: "content" | "visual" | "both" | undefined;
}

/** What is not as it should be counts as not given. */
export function readPreviewOptions(given: unknown): PreviewOptions {
  const { page, scope, previousRevision, mode } = isRecord(given) ? given : {};
  return {
    page: Number.isSafeInteger(page) && (page as number) >= 1 ? (page as number) : undefined,
    scope: (["page", "all", "overview"] as const).find((each) => each === scope),
    previousRevision:
      typeof previousRevision === "string" && previousRevision.length <= 200 ? previousRevision : undefined,
    mode: (["content", "visual", "both"] as const).find((each) => each === mode),
  };
}
