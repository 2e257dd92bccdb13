import type { OwnPageEnding } from "@riziro/shared/preview";
import { desktopAPI } from "../../../lib/desktop-api";
import { OpeningNotice } from "../../../ui/opening-notice";
import { StatusNotice } from "../../../ui/status-notice";
import { UnshownFile } from "../content/unavailable-file";
import { usePreviewContent } from "../content/use-preview-content";
import type { PreviewViewProps } from "../preview-view";

/** What is made of the file takes many times as much memory. */
const largestFile = 256 * 1024 * 1024;

interface OwnPage {
  /** What the host's page is asked for. */
  question: string;
  /** What the person sees in it. */
  name: string;
}

const model = (format: string): OwnPage => ({ question: `model=${format}`, name: "三维模型" });
const pages: Record<OwnPageEnding, OwnPage> = {
  ".eot": { question: "font", name: "字体" },
  ".stl": model("stl"),
  ".ply": model("ply"),
  ".3mf": model("3mf"),
  ".usd": model("usd"),
  ".usda": model("usda"),
  ".usdc": model("usdc"),
  ".usdz": model("usdz"),
};

const pageFor = (filePath: string): OwnPage | undefined =>
  pages[/\.[^.]+$/.exec(filePath)?.[0].toLowerCase() as OwnPageEnding];

export const hasOwnPage = (filePath: string): boolean => pageFor(filePath) !== undefined;

/** A three-dimensional model or a font. The page that draws it is the file's own, and can only hold up itself. */
export function OwnPageView(props: PreviewViewProps) {
  const { filePath, revision, size } = props;
  const { question, name } = pageFor(filePath)!;
  const { value, failure, isLoading, reload } = usePreviewContent(name, props, desktopAPI.resolveFilePath);
  if (size > largestFile) return <UnshownFile title="文件太大，不能在这里显示" {...props} />;
  if (failure) return <StatusNotice message={failure} onRetry={reload} />;
  if (!value) return isLoading ? <OpeningNotice /> : <StatusNotice message="不能读取这个文件" onRetry={reload} />;
  return (
    <iframe
      src={`${value.url}?${question}&${encodeURIComponent(revision)}`}
      aria-label={name}
      // The page's origin is that of the file alone.
      sandbox="allow-scripts allow-same-origin"
      referrerPolicy="no-referrer"
      // Models and fonts stand on a light ground, as on paper.
      className="light-sample block size-full border-0 bg-field"
    />
  );
}
