import { materialize, type PreviewCapability } from "./capability";
import { SPECS } from "./specs";

const capabilities = new Map<string, PreviewCapability>();
for (const spec of SPECS) {
  for (const ext of spec.exts) {
    const capability = materialize(spec, ext);
    if (!capabilities.has(capability.ext!)) capabilities.set(capability.ext!, capability);
  }
}

export const PREVIEW_CATALOG: readonly PreviewCapability[] = Object.freeze([...capabilities.values()]);

/** Files without a known extension are mostly text: configuration, scripts, notes. */
export const DEFAULT_CAPABILITY: PreviewCapability = Object.freeze({
  kind: "text",
  human: "text",
  longTailCapable: false,
  fidelity: "full",
  agentInspect: "content",
  agentOpen: true,
  hostReadyReceipt: false,
});

/** Also for files whose whole name is the extension, such as ".env". */
export function getPreviewCapability(filePath: string): PreviewCapability {
  const ext = /\.[^./\\]*$/.exec(filePath)?.[0] ?? "";
  return capabilities.get(ext.toLowerCase()) ?? DEFAULT_CAPABILITY;
}
