/*
 * Shows an HTML file either as its source text or as a running page in a frame. The mode set in
 * the toolbar decides which; a page above the size limit gets a notice instead, while its source
 * can still be chosen. For the running page the host first gives an address, which goes to the
 * frame together with a version text: a new version reloads the frame in place, a new address
 * replaces it. The source is also read as text, just to decide whether to mention the missing
 * network.
 */
import { useAtomValue, useStore } from "jotai";
import { Globe } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { openInBrowser } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import { detachedPreviewsAtom, sessionFileRefreshCountersAtom } from "../../../state";
import { useFilesVersion } from "../../../state/files-version";
import { IconButton } from "../../../ui/icon-button";
import { OnlineButton } from "../../../ui/online-button";
import { OpeningNotice } from "../../../ui/opening-notice";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { StatusNotice } from "../../../ui/status-notice";
import { UnshownFile } from "../content/unavailable-file";
import { usePreviewContent } from "../content/use-preview-content";
import { DefaultAppOpenButton } from "../frame/default-app-open-button";
import { PreviewTools, type PreviewViewProps } from "../preview-view";
import { TextView } from "../text/text-view";
import { FollowedPage } from "./followed-page";

/** The browser takes a page whole, with all that stands in it, and would take the machine's memory. */
const largestPage = 256 * 1024 * 1024;

/** A web page as it lives: under an address of its own, with the files beside it, and without the network. */
export function HtmlView(props: PreviewViewProps) {
  // A line to go to exists only in the source, so a preview opened with one starts there. This is
  // read at the first render alone.
  const [mode, setMode] = useState<"page" | "source">(props.line ? "source" : "page");
  // Must stay the same function: FollowedPage hands it to its finder once, when that is created,
  // and it is called when the page gives no search result.
  const showSource = useCallback(() => setMode("source"), []);
  const store = useStore();
  const hasTabs = useAtomValue(detachedPreviewsAtom) === null;
  const { filePath, access } = props;
  return (
    <>
      <PreviewTools>
        <SegmentedChoice<typeof mode>
          aria-label="显示方式"
          value={mode}
          onChange={setMode}
          options={[
            { value: "page", label: "页面" },
            { value: "source", label: "源码" },
          ]}
        />
        {hasTabs && access.sessionId && (
          <IconButton
            size="small"
            label="在内置浏览器中打开"
            icon={<Globe />}
            onClick={() => void openInBrowser(store, access.sessionId!, filePath)}
          />
        )}
      </PreviewTools>
      {mode === "source" ? (
        <TextView {...props} />
      ) : props.size > largestPage ? (
        <UnshownFile title="文件太大，不能在这里显示" {...props} />
      ) : (
        <LivePage {...props} showSource={showSource} />
      )}
    </>
  );
}

/**
 * Mounted only in page mode, so a switch to the source drops the frame, and coming back starts the
 * page anew.
 */
function LivePage({ showSource, ...props }: PreviewViewProps & { showSource(): void }) {
  const { filePath, access } = props;
  const store = useStore();
  const isInTab = useAtomValue(detachedPreviewsAtom) === null;
  const load = useCallback(() => desktopAPI.resolveHtmlPreviewPath(filePath, access), [filePath, access]);
  const { value, failure, isLoading, reload } = useHostData("网页", load);
  // A page's styles and scripts are files of their own, and change without it.
  const version = useFilesVersion();
  // Without a counter for the session this is 0. With edition `e7` and 2 refreshes the version
  // below is `e7 2`; a third refresh makes it `e7 3`, and the frame reloads even if the edition is
  // the same.
  const refreshes = useAtomValue(sessionFileRefreshCountersAtom).get(access.sessionId ?? "") ?? 0;
  useEffect(() => {
    // Version 0 asks for nothing; each later change asks the host again, so that `value.edition`
    // is fresh.
    if (version > 0) reload();
  }, [version, reload]);
  // Text that is missing or not read yet counts as empty, so the page is shown without the network
  // notice and doesn't wait for it.
  const source = usePreviewContent("文本", props, desktopAPI.resolveAndReadFile).value?.content ?? "";
  if (failure) return <StatusNotice message={failure} onRetry={reload} />;
  // Loading matters only without a value, so a reload that keeps the old one leaves the frame
  // mounted.
  if (!value) return isLoading ? <OpeningNotice /> : <StatusNotice message="不能读取这个网页" onRetry={reload} />;
  return (
    <div className="flex h-full flex-col">
      {wantsNetwork(source) && (
        <div className="flex shrink-0 flex-wrap items-center gap-2 border-b border-border px-4 py-1 text-caption text-muted-foreground">
          <span className="min-w-0 flex-1">预览不连接网络，页面里来自网上的内容不会显示。</span>
          {isInTab && access.sessionId && (
            <OnlineButton onClick={() => void openInBrowser(store, access.sessionId!, filePath, { isOnline: true })} />
          )}
          <DefaultAppOpenButton filePath={filePath} access={access} />
        </div>
      )}
      <FollowedPage
        key={value.url}
        url={value.url}
        version={`${value.edition} ${refreshes}`}
        name={filePath}
        showSource={showSource}
      />
    </div>
  );
}

/** Links only lead there; these load from there. */
const wantsNetwork = (source: string) =>
  /\bsrc\s*=\s*["']?(https?:)?\/\/|<link\b[^>]*\bhref\s*=\s*["']?(https?:)?\/\/|url\(\s*["']?(https?:)?\/\/|\bfetch\(\s*["'`]https?:|\bimport\b[^;\n]*["']https?:/i.test(
    source,
  );
