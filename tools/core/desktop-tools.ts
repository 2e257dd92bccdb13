/** What agents of the Core need of a person's desktop: it is asked of the one that has written to the session last. */
import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { basename } from "node:path";
import { textOutcome, type ToolOutcome } from "@riziro/agent-core/contract";
import type { MemoryPage } from "@riziro/desktop/memory";
import type { PreviewEvent } from "@riziro/shared/messages";
import type { ToolServer } from "../../src/main/agents/agent-setup";
import type { FrameFromCore, HostRequest, HostResponse } from "./wire";

/**
 * The function itself stands for the desktop's line: `forget` finds by `===` what belongs to it,
 * so `bind` must have been given the same one.
 */
type Send = (frame: FrameFromCore) => void;

/**
 * Length and hash are of the raw bytes, not of the base64 text: 3 bytes make 4 characters, yet
 * `byteLength` is 3.
 */
function contentOf(name: string, bytes: Buffer) {
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  return { name, base64: bytes.toString("base64"), byteLength: bytes.length, sha256 };
}

export function createDesktopTools(page: MemoryPage, coreId: string, runs: ReadonlyMap<string, { id: string }>) {
  const hosts = new Map<string, Send>();
  // By request id. `send` is kept beside `settle` so that a broken line can be matched to what it
  // still owes.
  const waiting = new Map<string, { send: Send; settle(response: HostResponse): void }>();

  // Sends a frame and waits until `answered` gets its request id, be it from the desktop or from
  // `forget`. An answer that is not `ok` becomes a thrown error.
  async function ask(sessionId: string, operation: HostRequest["operation"], payload: object): Promise<unknown> {
    const send = hosts.get(sessionId);
    const run = runs.get(sessionId);
    if (!send || !run) throw new Error("没有连接的桌面");
    const requestId = crypto.randomUUID();
    const request = { coreId, sessionId, runId: run.id, requestId };
    const response = await new Promise<HostResponse>((settle) => {
      // Entered before the frame goes out, so an answer finds its entry however soon it comes.
      waiting.set(requestId, { send, settle });
      send({ kind: "host_request", request: { ...request, operation, payload: { ...payload } } });
    });
    if (!response.ok) throw new Error(String(response.error));
    return response.value;
  }

  function answered(response: HostResponse): void {
    // An id that is unknown or already answered is passed over, so a second answer changes
    // nothing.
    waiting.get(response.requestId)?.settle(response);
    waiting.delete(response.requestId);
  }

  return {
    ask,
    bind: (sessionIds: readonly string[], send: Send) => sessionIds.forEach((id) => hosts.set(id, send)),
    /** The desktop's line is gone, and with it what it would have answered. */
    forget(send: Send): void {
      for (const [id, each] of hosts) if (each === send) hosts.delete(id);
      // `answered` deletes from the map that is being walked here, which a Map allows: the entries
      // not yet reached are still visited.
      for (const [requestId, asked] of waiting) {
        if (asked.send !== send) continue;
        // Goes the way of a real answer, so `ask` throws this error instead of waiting on. The
        // other ids may be empty, since `answered` looks at `requestId` alone.
        answered({ coreId, sessionId: "", runId: "", requestId, ok: false, error: "桌面连接中断，结果未知" });
      }
    },
    answered,

    /** What one of its tools asks of a page here. */
    async preview(event: PreviewEvent): Promise<void> {
      const request = event.type === "preview_requested" ? event : event.request;
      const { requestId, sessionId, filePath, revision } = request;
      const identity = { requestId, sessionId, filePath, revision };
      const content = contentOf(basename(filePath), await readFile(filePath));
      if (event.type === "preview_requested") {
        // A refusal or a broken line is turned into a report with the error's message, so the page
        // hears of that too.
        const receipt = await ask(sessionId, "preview.open", { content }).then(
          (said) => {
            const { warnings } = (said as { details: { warnings: string[] } }).details;
            // From "，12 页，当前页：3" it takes 12 as the slide count and 3 as the current slide.
            const [, slideCount, currentSlide] = /，(\d+) 页，.*当前页：(\d+)/.exec(warnings.join()) ?? [];
            return { status: "ready" as const, slideCount: Number(slideCount), currentSlide: Number(currentSlide) };
          },
          (error: Error) => ({ status: "error" as const, error: error.message }),
        );
        return void (await page.call("agent:file-preview-report", { ...identity, ...receipt }));
      }
      const { scope, page: number } = event.request;
      const result = await ask(sessionId, "preview.inspect", { content, options: { scope, page: number } }).then(
        (said) => {
          const { content } = said as { content: { type: string; data: string; mimeType: string }[] };
          const images = content.filter(({ type }) => type === "image");
          // When one page was asked for, the image bears the number asked for. Otherwise its place
          // among the images counts: the third is page 3.
          const pages = images.map(({ data, mimeType }, index) => ({
            data,
            mediaType: mimeType,
            page: scope === "page" ? number! : index + 1,
          }));
          return { slideCount: Math.max(...pages.map((each) => each.page)), images: pages };
        },
        (error: Error) => ({ error: error.message }),
      );
      await page.call("agent:file-preview-inspection-result", { ...identity, ...result });
    },

    /** The Core's machine has no browser, its clipboard is nobody's, and nobody sees its windows. */
    lentTo: (servers: readonly ToolServer[]): ToolServer[] =>
      servers.filter(({ name }) => name !== "agent-skin").map((server) => (isLent(server) ? lent(server) : server)),
  };

  function lent(server: ToolServer): ToolServer {
    return {
      ...server,
      // The host's own server still says which tools a turn has. Only `run` is replaced, and it
      // looks for the desktop of the turn's session at the moment of use, not when the tools are
      // handed out.
      async toolsFor(turn) {
        const tools = await server.toolsFor(turn);
        const useAt = (name: string) => async (input: Record<string, unknown>) =>
          outcomeOf(await ask(turn.sessionId, ...(await requestFor(name, input, turn.sessionId))));
        return tools.map((tool) => ({ ...tool, run: useAt(tool.name) }));
      },
    };
  }

  // BrowserPreviewOpen sends the content of the file in place of its path, since the path means
  // something on this machine and not on the desktop. Clipboard text goes as it is, and what is
  // left goes under its tool name as `browser.invoke`.
  async function requestFor(
    tool: string,
    input: Record<string, unknown>,
    sessionId: string,
  ): Promise<[HostRequest["operation"], object]> {
    if (tool === "clipboard_write_text") return ["clipboard.write", input];
    if (tool !== "BrowserPreviewOpen") return ["browser.invoke", { tool, input }];
    const file = await page.call("file:read-binary-base64", String(input.filePath), { sessionId });
    if (!file) throw new Error("文件不存在或不允许访问");
    // What follows the comma of a data URL is its base64: `data:text/plain;base64,aGk=` gives the
    // two bytes of "hi".
    const bytes = Buffer.from(file.dataUrl.split(",")[1]!, "base64");
    return ["browser.preview", { content: contentOf(basename(file.resolvedPath), bytes), tabId: input.tabId }];
  }
}

const isLent = ({ name }: ToolServer) => name === "browser" || name === "clipboard";

/** A desktop says as data what its tool has said. */
function outcomeOf(said: unknown): ToolOutcome {
  const { mimeType, base64, ...facts } = said as { mimeType?: string; base64?: string };
  // Without both a type and base64 the whole is told as text, and a string goes as it is, since
  // `JSON.stringify` would put quotes around it.
  if (!mimeType || !base64) return textOutcome(typeof said === "string" ? said : JSON.stringify(said));
  return {
    content: [
      { type: "text", text: JSON.stringify(facts) },
      { type: "image", data: base64, mimeType },
    ],
  };
}
