/*
 * Shows a single file with the view that its name calls for, or a sentence on why it cannot. The
 * header element is kept in state: once it is there, the view's controls are drawn into it and
 * selections outside it are reported. The search wraps the view, and the guard around everything
 * turns an error in drawing or loading into a message.
 */
import { acceptViewerThemeTokens, getPreviewCapability } from "@riziro/shared/preview";
import { Component, Suspense, useEffect, useState, type ReactNode } from "react";
import { OpeningNotice } from "../../../ui/opening-notice";
import { PreviewToolsPlace } from "../preview-view";
import { previewViews } from "../preview-views";
import { FileSearch } from "./file-search";
import { reportSelections } from "./selection-reports";

/** Only colours of ours; whatever else the address names is left out. */
export function applyTokens(text: string | null): void {
  let tokens: unknown;
  try {
    // A missing text becomes JSON `null` and goes through the same check as the rest. Text that is
    // not JSON leaves the page's colours as they are.
    tokens = JSON.parse(text ?? "null");
  } catch {
    return;
  }
  for (const [name, value] of Object.entries(acceptViewerThemeTokens(tokens))) {
    document.documentElement.style.setProperty(`--${name}`, value);
  }
}

/**
 * Kept outside the component so that each render passes the same object; a new one would look like
 * a change to an effect that depends on it.
 */
const access = {};

/** A file alone on a page, with the controls of its view above it. */
export function ViewerPage({ source, name }: { source: string; name: string }) {
  const [toolbar, setToolbar] = useState<HTMLElement | null>(null);
  // Waits for the toolbar, which is null in the first render. The returned function ends the
  // reports when the source or toolbar changes or the page goes.
  useEffect(() => (source && toolbar ? reportSelections(toolbar) : undefined), [source, toolbar]);
  if (!source) return <Failure detail="缺少文件地址：主进程未提供受控的本地文件 URL。" />;
  const { human, reason } = getPreviewCapability(name);
  // Undefined for a kind that has no view, such as "none"; the capability's reason is then shown.
  const View = previewViews[human];
  if (!View) return <Failure detail={`预览失败：${reason ?? "未知错误"}`} />;
  return (
    <FailureGuard>
      <div className="flex h-dvh flex-col bg-card text-foreground">
        <header ref={setToolbar} className="flex h-10 shrink-0 items-center justify-end gap-1 px-3 empty:hidden" />
        <main className="min-h-0 flex-1 select-text">
          <PreviewToolsPlace value={toolbar}>
            <FileSearch>
              <Suspense fallback={<OpeningNotice />}>
                <View filePath={name} access={access} revision={source} size={0} isReadOnly />
              </Suspense>
            </FileSearch>
          </PreviewToolsPlace>
        </main>
      </div>
    </FailureGuard>
  );
}

function Failure({ detail }: { detail: string }) {
  return (
    <div role="alert" className="grid h-dvh place-content-center gap-2 p-6 text-center text-foreground">
      <h1 className="text-title font-medium">无法预览这个文件</h1>
      <p className="text-control text-muted-foreground select-text">{detail}</p>
    </div>
  );
}

/**
 * A class because React catches errors of rendering only through class components. It stands
 * outside `Suspense`, so a view whose code fails to load ends here too.
 */
class FailureGuard extends Component<{ children: ReactNode }, { failure?: string }> {
  override state: { failure?: string } = {};

  static getDerivedStateFromError(error: unknown) {
    // An empty message and a thrown value that is no `Error` both get the general words, so the
    // notice has something to say.
    return { failure: (error instanceof Error && error.message) || "未知错误" };
  }

  override render() {
    const { failure } = this.state;
    // Compares with undefined, which stands for no failure so far.
    return failure === undefined ? this.props.children : <Failure detail={`预览失败：${failure}`} />;
  }
}
