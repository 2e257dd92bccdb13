/*
 * Joins the agent tools that look at files to the two places where a file is drawn: a preview page
 * run by this process, and the viewer in the page that shows the session. A render request has its
 * path turned into a granted address first, and the preview page gets that address instead of the
 * path. Viewer work goes out through `emit`, and its reports return through the handlers
 * registered here, so those must be registered before a viewer can answer.
 */
import type { AgentTool } from "@riziro/agent-core/contract";
import type { DesktopRuntime, PageMessages } from "@riziro/desktop";
import type { PreviewEvent } from "@riziro/shared/messages";
import type { Files } from "../../../workplace/files";
import { preparePdfPage } from "../documents/pdf-page";
import type { FileGrants } from "../grants";
import type { InspectionPorts, RenderRequest } from "./inspect-file";
import { createPreviewPage } from "./preview-page";
import { revisionOf } from "./revision";
import { createPreviewTools } from "./tools";
import { createViewerPort } from "./viewer-port";

interface InspectionAreaPorts {
  desktop: Pick<DesktopRuntime, "hiddenPages" | "schemes">;
  files: Pick<Files, "attachedTo" | "foldersInReach" | "locate" | "safetyCheck">;
  grants: FileGrants;
  extractText: InspectionPorts["extractText"];
  /** Tells the page that shows the session. */
  emit(sessionId: string, event: PreviewEvent): void;
}

/** Agents look at what they have made. */
export function createInspection({ desktop, files, grants, extractText, emit }: InspectionAreaPorts) {
  const previewPage = createPreviewPage(desktop);
  const viewer = createViewerPort(emit);

  // HTML and markdown get a site grant, PDF gets a page prepared around the file, and the other
  // kinds get a grant for the single file.
  async function addressFor(filePath: string, kind: string): Promise<string> {
    if (kind === "html" || kind === "markdown") return (await grants.grantSite(filePath)).url;
    if (kind !== "pdf") return grants.grantFile(filePath);
    // This `viewer` is the address of the PDF page and hides the viewer port of the outer scope.
    const viewer = await preparePdfPage(grants, filePath);
    if (!viewer) throw new Error("无法准备 PDF 预览");
    return viewer;
  }

  async function render({ filePath, ...task }: RenderRequest) {
    return previewPage.render({ ...task, sourceUrl: await addressFor(filePath, task.kind) });
  }

  return {
    toolsFor({ sessionId, cwd }: { sessionId: string; cwd: string }): AgentTool[] {
      // The roots are gathered once, when the tools are made. Folders or attachments added to the
      // session later need a new call of `toolsFor`.
      const allowedRoots = [...files.foldersInReach(sessionId), ...files.attachedTo(sessionId).files];
      const { safetyCheck } = files;
      return createPreviewTools({ sessionId, cwd, allowedRoots }, { safetyCheck, extractText, render, viewer });
    },
    close: viewer.dispose,

    registerHandlers(messages: PageMessages): void {
      previewPage.registerHandlers(messages);
      messages.handle("agent:file-preview-revision", async (_, path, access) => {
        const real = await files.locate(path, access);
        // Unlike the null answers of the file handlers, a refusal rejects the page's request here.
        if (!real) throw new Error("文件不存在或不允许访问");
        return revisionOf(real);
      });
      messages.handle("agent:file-preview-report", (_, report) => void viewer.reportReady(report));
      messages.handle("agent:file-preview-inspection-result", (_, result) => void viewer.reportInspection(result));
    },
  };
}
