export type PreviewKind =
  "markdown" | "html" | "pdf" | "document" | "spreadsheet" | "presentation" | "image" | "text" | "unknown";

/** What shows the file to a person; "long-tail" is the viewer for the many rare formats. */
export type PreviewViewer =
  "markdown" | "html" | "pdf" | "docx-ooxml" | "xlsx-ooxml" | "pptx-ooxml" | "image" | "text" | "long-tail" | "none";

/** How the files of some extensions can be shown. */
export interface PreviewSpec {
  /** With their dot. */
  exts: readonly string[];
  kind: PreviewKind;
  human: PreviewViewer;
  /** "degraded": the layout may be incomplete. */
  fidelity: "full" | "degraded" | "none";
  /** "both": the text and pictures of it. */
  agentInspect: "both" | "content" | null;
  /** Whether an agent may open the file in the user's preview; by default whenever there is a viewer. */
  agentOpen?: boolean;
  /** The file counts as open only when its viewer has reported so. */
  hostReadyReceipt?: boolean;
  /** The user can edit the file where it is shown. */
  editable?: boolean;
  /** Why the format is shown badly or not at all. */
  reason?: string;
}

export interface PreviewCapability extends Readonly<Omit<PreviewSpec, "exts" | "agentOpen" | "hostReadyReceipt">> {
  /** Absent for whatever the catalog does not know. */
  readonly ext?: string;
  readonly longTailCapable: boolean;
  readonly agentOpen: boolean;
  readonly hostReadyReceipt: boolean;
}

export function materialize(spec: PreviewSpec, ext: string): PreviewCapability {
  const { kind, human, fidelity, agentInspect, agentOpen, hostReadyReceipt, editable, reason } = spec;
  return Object.freeze({
    ext: ext.toLowerCase(),
    kind,
    human,
    longTailCapable: human === "long-tail",
    fidelity,
    agentInspect,
    agentOpen: agentOpen ?? human !== "none",
    hostReadyReceipt: hostReadyReceipt === true,
    ...(editable && { editable }),
    ...(reason !== undefined && { reason }),
  });
}
