/** How agents show files to the person and look at them. Slides they see in the very viewer that the person has open. */
import { stat } from "node:fs/promises";
import { basename } from "node:path";
import { defineAgentTool, textOutcome, type AgentTool } from "@riziro/agent-core/contract";
import { getPreviewCapability } from "@riziro/shared/preview";
import * as z from "zod";
import { inspectPreviewFile, type InspectionPorts } from "./inspect-file";
import { authorizedFile, type AgentPlace } from "./reach";
import { revisionOf } from "./revision";
import { inspectionOutcome } from "./tool-outcome";
import type { ViewerPort } from "./viewer-port";

const server = "agent-preview";
const filePath = z.string().min(1).max(4096);
const scope = z.enum(["overview", "page", "all"]).optional();
/**
 * The schema does not tie this to `scope`: a page may come without scope=page, and scope=page
 * without a page. The handlers have to deal with both.
 */
const page = z.int().min(1).optional().describe("Only with scope=page; counted from 1.");

const DESCRIPTIONS = {
  open: "Open an authorized local PPTX in Riziro’s official current-session file preview. The user and Agent continue working from the same visible preview context. Do not create Preview.html, open a browser, or capture a screenshot.",
  slides:
    "Inspect one or more slides from the current user-visible Riziro PPTX preview. This reads the same ready viewer and revision opened by open_file_preview; it never creates a hidden renderer or browser preview.",
  file: "Inspect an authorized local file as it is now: its text (mode=content), how it looks (mode=visual), or both. Works for web pages, Markdown, images, PDF, DOCX, XLSX and tables. After you change a file whose looks matter, run it again and pass the revision that it answered before as previousRevision, to learn whether the file has changed and to see the result.",
};

/**
 * The tools may start a wait on the viewer, but they get no hand on reporting its answers or on
 * disposing of it.
 */
interface PreviewToolPorts extends InspectionPorts {
  viewer: Pick<ViewerPort, "open" | "inspect">;
}

/**
 * Binds three tools to one agent's place. The two slide tools pass through `authorized` and then
 * wait for the viewer; the third looks at files without it, and turns away the kinds that the
 * viewer takes.
 */
export function createPreviewTools(place: AgentPlace, ports: PreviewToolPorts): AgentTool[] {
  const { sessionId } = place;

  // Turns a path into the identity that the viewer's answer must repeat: request id, session, real
  // path and revision. The kind of file is checked first, so a wrong one fails before the disk is
  // touched. A new UUID for each call keeps two waits for the same file apart, and the revision is
  // a hash of the content, so a viewer that reports other content is refused by the port.
  async function authorized(wanted: string) {
    // No other viewer answers, and the agent would wait in vain.
    if (!getPreviewCapability(wanted.trim()).hostReadyReceipt) {
      throw new Error("正式文件预览只支持 PPTX；其他文件请用 inspect_preview 查看。");
    }
    const { real, basePaths } = await authorizedFile(wanted, place, ports.safetyCheck);
    return { filePath: real, basePaths, requestId: crypto.randomUUID(), sessionId, revision: await revisionOf(real) };
  }

  return [
    defineAgentTool({
      server,
      name: "open_file_preview",
      knownAs: "open_file_preview",
      effect: { reads: "filePath" },
      description: DESCRIPTIONS.open,
      input: () => z.object({ filePath, readOnly: z.boolean().optional() }),
      async run({ filePath, readOnly = true }) {
        // This object is itself the event that goes to the page, hence the `type`. Without
        // `readOnly` in the input it says true.
        const request = { type: "preview_requested" as const, ...(await authorized(filePath)), readOnly };
        // Waits until the page has confirmed this very revision. A refused receipt or a timeout
        // rejects here, and no summary is made. The scale is optional in a receipt, so it has a
        // word to stand in for it.
        const { slideCount, currentSlide, scale = "unknown" } = await ports.viewer.open(request);
        const { revision } = request;
        const name = basename(request.filePath);
        const { size, mtime } = await stat(request.filePath);
        const summary = `Riziro 正式文件预览已就绪：${name}，${slideCount} 页，revision ${revision}。 当前页：${currentSlide}，缩放：${scale}。`;
        const file = { name, kind: "presentation", size, modifiedAt: mtime.toISOString(), revision };
        // The same sentence goes out twice: as the text of the outcome and among the warnings in
        // its details.
        return { ...textOutcome(summary), details: { file, warnings: [summary] } };
      },
    }),
    defineAgentTool({
      server,
      name: "inspect_file_preview",
      knownAs: "inspect_file_preview",
      effect: { reads: "filePath" },
      description: DESCRIPTIONS.slides,
      input: () => z.object({ filePath, scope, page }),
      async run({ filePath, scope = "overview", page }) {
        // The schema checks each field by itself, so the pair is checked here, before any work on
        // the file.
        if (scope === "page" && page === undefined) throw new Error("scope=page 时 page 必须是从 1 开始的正整数");
        // `basePaths` is left out because an inspection request consists of the identity with
        // scope and page.
        const { basePaths: _, ...request } = await authorized(filePath);
        // A page is passed on only where it counts: scope=page with page 3 gives both fields,
        // while scope=overview with page 3 gives the scope alone.
        const wanted = { scope, ...(scope === "page" && { page }) };
        const { images, warnings } = await ports.viewer.inspect({ ...request, ...wanted });
        const name = basename(request.filePath);
        const { size, mtime } = await stat(request.filePath);
        const { revision } = request;
        // Slide 3 of deck.pptx is named deck.pptx-slide-3.png, extension included.
        // `inspectionOutcome` may still cut the list to its budget, and then says how many there
        // were.
        return inspectionOutcome({
          file: { name, kind: "presentation", size, modifiedAt: mtime.toISOString(), revision },
          visual: {
            ...wanted,
            images: images.map((image) => ({ ...image, filename: `${name}-slide-${image.page}.png` })),
          },
          ...(warnings && { warnings }),
        });
      },
    }),
    defineAgentTool({
      server,
      name: "inspect_preview",
      knownAs: "inspect_preview",
      effect: { reads: "filePath" },
      description: DESCRIPTIONS.file,
      input: () =>
        z.object({
          filePath,
          mode: z.enum(["content", "visual", "both"]).optional(),
          scope,
          page,
          previousRevision: z.string().min(1).max(200).optional(),
        }),
      // The same capability that `authorized` demands is the reason to refuse here, so a file
      // belongs either to the slide tools or to this one. What the input leaves out is passed on
      // without a default.
      async run(request) {
        if (!getPreviewCapability(request.filePath.trim()).hostReadyReceipt) {
          return inspectionOutcome(await inspectPreviewFile(request, place, ports));
        }
        const message =
          "PPTX 请使用 open_file_preview 进入 Riziro 正式文件预览；不要为 PPTX 创建浏览器页面或旁路截图。";
        // Answered and not thrown, so the model reads the code and `retryable: false` as JSON and
        // learns which tool to use.
        return inspectionOutcome({ error: { code: "unsupported_file_type", message, retryable: false } });
      },
    }),
  ];
}
