import { createHash } from "node:crypto";

/** What providers let a model call. Names that differ still do: what was lost of one comes back as a few letters. */
export function callableName(name: string, longest: number): string {
  const plain = name
    .replace(/[^A-Za-z0-9_-]+/g, "_")
    .replace(/_{2,}/g, "_")
    .replace(/^_|_$/g, "");
  if (plain === name && name.length <= longest) return name;
  const rest = createHash("sha256").update(name).digest("hex").slice(0, 6);
  return `${plain.slice(0, longest - 7) || "unnamed"}_${rest}`;
}
