/** An id as two lists of models compare it: without case, outer blanks and the "[1m]" that asks for a long window. */
export function normalizeModelId(modelId: string): string {
  return modelId
    .trim()
    .toLowerCase()
    .replace(/\[1m\]$/, "");
}

/** The maker's own name of a model: gateways put a vendor before it ("openai/gpt-5.5"), Ollama a size after it ("qwen3:8b"). */
export function modelName(modelId: string): string {
  const id = normalizeModelId(modelId);
  return id.slice(id.lastIndexOf("/") + 1).replace(/:.*$/, "");
}

/**
 * The version that follows a prefix, as a decimal number: 4.20 came before 4.3.
 * Makers write "4.5" or "4-5"; sizes ("-235b") and dates ("-2025-08-07", "-0711") that follow are no part of it, and
 * "gpt-35" has none.
 */
export function versionAfter(prefix: string, name: string): number | null {
  if (!name.startsWith(prefix)) return null;
  const found = /^-?(\d)(?:\.(\d{1,2})|-(\d))?(?![a-z\d])/.exec(name.slice(prefix.length));
  return found && Number(`${found[1]}.${found[2] ?? found[3] ?? "0"}`);
}

/** Which models a row of a table speaks about. A name also stands for its variants: "k3" for "k3-256k" and "k3.1-pro". */
export type ModelRule =
  | { readonly names: readonly string[] }
  | { readonly prefix: string; readonly minVersion?: number; readonly except?: RegExp }
  | { readonly matches: (name: string) => boolean };

/** `name` is what {@link modelName} returns. */
export function matchesModel(rule: ModelRule, name: string): boolean {
  if ("matches" in rule) return rule.matches(name);
  if ("names" in rule)
    return rule.names.some(
      (known) => name === known || (/^[-.]/.test(name.slice(known.length)) && name.startsWith(known)),
    );
  if (!name.startsWith(rule.prefix) || rule.except?.test(name)) return false;
  return rule.minVersion === undefined || (versionAfter(rule.prefix, name) ?? 0) >= rule.minVersion;
}
