/** What the service answers, and how a model reads it. It came from the network: any field may be missing or of another type. */
import { shortened } from "@riziro/shared";
import { NOTHING_FOUND, SEARCH_SUMMARY } from "@riziro/shared/tool-answers";

interface SearchAnswer {
  answer?: unknown;
  results?: ({ title?: unknown; url?: unknown; content?: unknown; score?: unknown } | null)[];
}

interface ExtractAnswer {
  results?: ({ url?: unknown; raw_content?: unknown } | null)[];
  failed_results?: unknown;
}

export function formatSearchResults({ answer, results = [] }: SearchAnswer): string {
  const lines = oneLine(answer) ? [`${SEARCH_SUMMARY}${oneLine(answer)}`, ""] : [];
  if (results.length === 0) return [...lines, NOTHING_FOUND].join("\n");
  lines.push("**搜索结果：**");
  for (const [index, result] of results.entries()) {
    const { title, url, content, score } = result ?? {};
    lines.push(`${index + 1}. [${oneLine(title)}](${oneLine(url).replaceAll(" ", "%20")})`);
    lines.push(`   ${oneLine(content).slice(0, 500).toWellFormed()}`);
    if (typeof score === "number") lines.push(`   score: ${score.toFixed(3)}`);
    lines.push("");
  }
  return lines.join("\n");
}

/** With line breaks of its own a page could pass itself off as further results. */
const oneLine = (value: unknown) => (typeof value === "string" ? value.replace(/\s+/g, " ").trim() : "");

export function formatExtractResult(answer: ExtractAnswer, { maxChars }: { maxChars?: unknown } = {}): string {
  const { results = [], failed_results: failures } = answer;
  const most = numberWithin(maxChars, { usual: 20_000, least: 1000, most: 80_000 });
  const lines = results.flatMap((result, index) => {
    const text = typeof result?.raw_content === "string" ? result.raw_content.trim() : "";
    const shown = shortened(text, most, `\n\n[内容过长，已截断至 ${most} 字符]`);
    const heading = `# ${results.length > 1 ? `${index + 1}. ` : ""}${oneLine(result?.url)}`;
    return [heading, "", shown || "未提取到正文内容。", ""];
  });
  if (Array.isArray(failures) && failures.length > 0) {
    const lineOf = (failure: { url?: unknown; error?: unknown } | null) =>
      `- ${oneLine(failure?.url)}: ${oneLine(failure?.error) || "unknown error"}`;
    lines.push("## 抓取失败", ...failures.map(lineOf));
  }
  return lines.join("\n") || "未提取到网页内容。";
}

/** A model may ask for any number, or for something that is none. */
export function numberWithin(
  wish: unknown,
  { usual, least, most }: Record<"usual" | "least" | "most", number>,
): number {
  return typeof wish === "number" && !Number.isNaN(wish) ? Math.min(most, Math.max(least, Math.trunc(wish))) : usual;
}
