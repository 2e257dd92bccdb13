/** Files that people and agents look at without opening another program. `grants.ts` says who may read what. */
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { readFile } from "node:fs/promises";
import type { DocumentReader } from "@riziro/documents";
import type { DesktopRuntime, PageMessages } from "@riziro/desktop";
import type { Files } from "../../workplace/files";
import { fileAddressOf, fileNameAt, type FileAppearance } from "./documents/file-page";
import { createFileGrants } from "./grants";
import { registerPreviewHandlers } from "./handlers";
import { registerPreviewWindows, type PreviewWindowsPorts } from "./windows";

export interface PreviewsPorts extends PreviewWindowsPorts {
  desktop: Pick<DesktopRuntime, "schemes">;
  files: Pick<Files, "locate" | "pathInReach" | "safetyCheck" | "workFolderOf">;
  documents: Pick<DocumentReader, "preview">;
  /** The built `src/model-viewer`. */
  modelViewer: string;
  /** The built `src/page-visitor`. */
  pageVisitor: string;
  /** Where the built pages lie. */
  pagesDirectory: string;
}

/** Local files as pages can show them. */
export function createPreviews(ports: PreviewsPorts) {
  const { desktop, files, documents } = ports;
  const route = desktop.schemes.routeTo("riziro-file", "riziro-online-file");
  const routeOfOnline = desktop.schemes.routeTo("riziro-online-file");
  const grants = createFileGrants({
    schemes: desktop.schemes,
    safetyCheck: files.safetyCheck,
    workFolderOf: files.workFolderOf,
    readAsPage: async (path) => (await documents.preview(path)).html,
    library: dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json")),
    modelViewer: ports.modelViewer,
    pageVisitor: ports.pageVisitor,
    assets: join(ports.pagesDirectory, "assets"),
  });
  return {
    grants,
    route,
    /** The address of a page that the person lets reach the web. */
    isOnlinePage: (address: string) => routeOfOnline.serves(URL.parse(address)?.hostname ?? ""),
    addressOf: async (path: string, appearance: FileAppearance) =>
      fileAddressOf(grants, path, appearance, () => readFile(join(ports.pagesDirectory, "viewer.html"), "utf8")),
    /** What the local file is called that a page shows; undefined for every other address. */
    fileNameAt(address: string): string | undefined {
      const url = URL.parse(address);
      return url && route.serves(url.hostname) ? fileNameAt(url) : undefined;
    },
    registerHandlers(messages: PageMessages): void {
      for (const scheme of ["riziro-file", "riziro-online-file"] as const) desktop.schemes.serve(scheme, grants.answer);
      registerPreviewHandlers(messages, ports, grants);
      registerPreviewWindows(messages, ports);
    },
  };
}
