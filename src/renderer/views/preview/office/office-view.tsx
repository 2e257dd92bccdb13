/*
 * Chooses the kind of document from the file name and draws the frame around it: tools above, the
 * document in the middle, sheet tabs below. useOfficeDocument does the loading and hands back the
 * element reference, the reader and the viewer; the tools and the tabs only call the reader, and
 * show the page and scale from its state. Until there is a viewer, a notice covers the document,
 * and after a failure the plain content is offered below it.
 */
import { MessageSquareText } from "lucide-react";
import { IconButton } from "../../../ui/icon-button";
import { StatusNotice } from "../../../ui/status-notice";
import { unreadFinder } from "../find/view-text";
import { PaperTools } from "../paper-tools";
import { PreviewTools, usePreviewFinder, type PreviewViewProps } from "../preview-view";
import { officeKindOf, type OfficeKind } from "./office-viewer";
import { PlainContent } from "./plain-content";
import { SheetTabs } from "./sheet-tabs";
import { useOfficeDocument } from "./use-office-document";

/** Word, Excel and PowerPoint files as office programs show them. */
export function OfficePreview(props: PreviewViewProps) {
  const kind = officeKindOf(props.filePath);
  if (!kind) return <StatusNotice message="暂不支持此 Office 文件格式" />;
  // The key makes a file of another kind start with a new component, so that no reader made for
  // the old kind is kept.
  return <OfficeDocument key={kind} kind={kind} {...props} />;
}

function OfficeDocument({ kind, ...props }: PreviewViewProps & { kind: OfficeKind }) {
  const { place, reader, state, status, failure, source, viewer, reload } = useOfficeDocument(kind, props);
  usePreviewFinder(viewer?.finder ?? (status === "loading" ? unreadFinder : null));
  // The element for the document is there from the start, under the notice, because a viewer needs
  // one with a size to load into. Parts count from 0 in the state and from 1 in the page tools,
  // hence the + 1 and - 1: part 0 of 12 shows as page 1. Sheets have tabs in place of page
  // numbers, and these pass their index on as it is.
  return (
    <div className="flex h-full flex-col bg-muted">
      {reader && state && viewer && (
        <PreviewTools>
          {viewer.turnToComments && (
            <IconButton
              size="small"
              label="批注"
              icon={<MessageSquareText />}
              onClick={() => viewer.turnToComments!()}
            />
          )}
          <PaperTools
            pages={
              viewer.sheets
                ? undefined
                : { page: state.part + 1, pageCount: state.partCount, goTo: (page) => reader.goTo(page - 1) }
            }
            scale={state.scale}
            fitsWidth={state.fitsWidth}
            zoom={reader.zoom}
            fitWidth={reader.fitWidth}
          />
        </PreviewTools>
      )}
      <div className="relative min-h-0 flex-1">
        {/* Documents are paper: whatever the theme is, their text and their marks are made for white. */}
        <div
          ref={place}
          data-office-source={source}
          data-office-format={kind}
          // Around paper lies the page with its own scroll bars; a sheet of cells reaches to the edge.
          style={kind === "xlsx" ? undefined : { colorScheme: "inherit" }}
          className="light-sample absolute inset-0 isolate bg-transparent select-text"
        />
        {!viewer && (
          <div className="absolute inset-0 flex flex-col bg-background">
            {status === "error" ? (
              <>
                <StatusNotice message={`高保真预览失败：${failure}`} onRetry={reload} retryLabel="重新加载" />
                {source && <PlainContent source={source} />}
              </>
            ) : (
              <StatusNotice isLoading message={`正在加载 ${kind.toUpperCase()} 预览`} />
            )}
          </div>
        )}
      </div>
      {reader && state && viewer?.sheets && (
        <SheetTabs sheets={viewer.sheets} chosen={state.part} onChoose={reader.goTo} />
      )}
    </div>
  );
}
