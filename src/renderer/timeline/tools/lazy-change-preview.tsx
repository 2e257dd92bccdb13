import { lazy, Suspense } from "react";
import type { ChangePreviewProps } from "./change-preview";

const LoadedChangePreview = lazy(() => import("./change-preview"));

/** What a call would do to its file, for somebody who is asked to allow it. */
export function ChangePreview(props: ChangePreviewProps) {
  return (
    <Suspense>
      <LoadedChangePreview {...props} />
    </Suspense>
  );
}
