/** What an agent may add to the global memory, and in which form. */
import * as z from "zod";

const fileOf = { profile: "user-profile.md", preferences: "preferences.md", inference: "inferences.md" } as const;

/**
 * The schema can't tie evidence to a category, as both extra fields are optional; `lines` below
 * demands them for an inference.
 */
export const rememberedEntrySchema = z.object({
  category: z.enum(["profile", "preferences", "inference"]),
  entry: z.string().min(3).max(2000).describe("一条单行结论"),
  confidence: z.literal("high").optional().describe("仅用于 inference"),
  evidence: z
    .array(
      z.object({
        sessionId: z.string().min(1).max(200),
        date: z.string().describe("YYYY-MM-DD"),
        observation: z.string().min(1).max(300),
      }),
    )
    .min(2)
    .max(5)
    .optional()
    .describe("仅用于 inference：至少来自两个不同会话"),
});

export type RememberedEntry = z.output<typeof rememberedEntrySchema>;

const hasLineBreak = (text: string) => /[\r\n]/.test(text);

/** Gives the entry's file, its plain text, by which a repetition is known, and the lines to write. */
export function prepareEntry({ category, entry, confidence, evidence = [] }: RememberedEntry, now = new Date()) {
  // Looks at own keys only, so an inherited name such as "toString" is refused too.
  if (!Object.hasOwn(fileOf, category)) throw new Error("未知记忆类别");
  if (typeof entry !== "string" || entry.trim().length < 3 || entry.length > 2000 || hasLineBreak(entry)) {
    throw new Error("记忆必须是一条 3–2000 字符的单行结论");
  }
  // A leading bullet is dropped because `lines` adds its own: "- Uses pnpm" becomes "Uses pnpm"
  // and is written as "- Uses pnpm".
  const text = entry.trim().replace(/^[-*]\s+/, "");
  return {
    relativePath: fileOf[category],
    text,
    /** A repetition needs no evidence, so it is looked at last. */
    lines() {
      if (category !== "inference") return `- ${text}`;
      // Thrown only when `lines` is called, not while the entry is prepared.
      if (confidence !== "high" || !isEnoughEvidence(evidence))
        throw new Error("推断须 confidence=high，且提供至少两个不同会话的日期与具体依据");
      return [
        `- [推断] ${text}`,
        `  - 置信度：高；记录日期：${now.toISOString().slice(0, 10)}（UTC）`,
        ...evidence.map(
          ({ sessionId, date, observation }) =>
            `  - 来源：${sessionId.trim()}；日期：${date}；依据：${observation.trim()}`,
        ),
      ].join("\n");
    },
  };
}

/**
 * Checks the schema's limits again and adds what it leaves open. The pattern alone would accept
 * 2024-13-01, which Date.parse turns into NaN. Session ids are trimmed before they are counted, so
 * "a" and "a " are one session and don't suffice.
 */
function isEnoughEvidence(evidence: NonNullable<RememberedEntry["evidence"]>): boolean {
  const isShortLine = (text: string, most: number) => text.trim() !== "" && text.length <= most && !hasLineBreak(text);
  return (
    evidence.length >= 2 &&
    evidence.length <= 5 &&
    evidence.every(
      ({ sessionId, date, observation }) =>
        isShortLine(sessionId, 200) &&
        isShortLine(observation, 300) &&
        /^\d{4}-\d{2}-\d{2}$/.test(date) &&
        !Number.isNaN(Date.parse(date)),
    ) &&
    new Set(evidence.map(({ sessionId }) => sessionId.trim())).size >= 2
  );
}
