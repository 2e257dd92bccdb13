import { isSafePathSegment, toSlugKey } from "@riziro/shared/paths";

export const DEFAULT_SLUG = "default";
const LONGEST = 40;

/** The name of a workspace's folder: plain enough for every shell, and free also where case counts for nothing. */
export function slugFor(name: string, taken: readonly string[]): string {
  const keys = new Set([DEFAULT_SLUG, ...taken].map(toSlugKey));
  const words =
    name
      .normalize("NFKD")
      .replace(/\p{M}/gu, "")
      .toLowerCase()
      .match(/[a-z0-9]+/g) ?? [];
  const plain = words.join("-").slice(0, LONGEST).replace(/-$/, "");
  const stem = isSafePathSegment(plain) ? plain : "workspace";
  let slug = stem;
  for (let count = 2; keys.has(slug); count++) slug = `${stem}-${count}`;
  return slug;
}
