import { resolveModelAlias } from "./deepseek-names";
import { builtinContextWindow } from "./limits";
import { modelName, normalizeModelId } from "./model-name";

/** What a run reports for each model that it used. */
export type ModelUsage = Readonly<Record<string, { readonly contextWindow?: number }>>;

/** A name without its version: "claude-sonnet" of "claude-sonnet-4-5-20250929". */
function familyOf(modelId: string): string {
  return (resolveModelAlias(modelId) ?? modelName(modelId)).replace(/[-.]?\d.*$/, "");
}

function reportedWindow(entry: { readonly contextWindow?: number } | undefined): number | null {
  const window = entry?.contextWindow;
  return typeof window === "number" && window > 0 ? window : null;
}

/**
 * The window of the model that a run was asked to use. A run may report several models, its sub-agents' among them, and
 * under longer names than the one that was asked for.
 */
export function resolveContextWindow(
  modelUsage: ModelUsage | null | undefined,
  modelId?: string | null,
  fallbackModelId?: string | null,
): number | null {
  const used = Object.entries(modelUsage ?? {});
  const wanted = normalizeModelId(modelId ?? "");
  if (wanted) {
    const family = familyOf(wanted);
    const relatives = used.filter(([key]) => familyOf(key) === family);
    const own =
      used.find(([key]) => normalizeModelId(key) === wanted) ?? (relatives.length === 1 ? relatives[0] : null);
    const window = own && (reportedWindow(own[1]) ?? builtinContextWindow(wanted) ?? builtinContextWindow(own[0]));
    if (window) return window;
  }
  const windows = used.flatMap(([key, entry]) => reportedWindow(entry) ?? builtinContextWindow(key) ?? []);
  if (windows.length > 0) return Math.max(...windows);
  return fallbackModelId ? builtinContextWindow(fallbackModelId) : null;
}
