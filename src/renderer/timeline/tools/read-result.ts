/** What can be recognised in the text that a tool has answered. Whatever is not is shown as it is. */
import { isRecord, parseJson } from "@riziro/shared";
import { NOTHING_FOUND, SEARCH_SUMMARY } from "@riziro/shared/tool-answers";

interface WebSearchItem {
  title: string;
  url: string;
  snippet: string;
}

interface WebSearchResults {
  /** The service's own answer to the query. */
  summary?: string;
  items: WebSearchItem[];
}

/**
 * Tries the strictest form first: a JSON array, then numbered links, then blocks parted by blank
 * lines. `undefined` means that none was recognised, whereas an empty `items` means a recognised
 * answer without usable hits.
 */
export function parseWebSearchResults(text: string): WebSearchResults | undefined {
  const json = parseJson(text);
  if (Array.isArray(json)) return { items: json.flatMap(itemOfRecord) };
  const linked = linkedItems(text);
  // The closing phrase for an empty search makes the text recognised even without links, so it
  // isn't taken for loose blocks.
  if (linked.length > 0 || text.endsWith(NOTHING_FOUND)) {
    const [first = ""] = text.split("\n", 1);
    return { ...(first.startsWith(SEARCH_SUMMARY) && { summary: first.slice(SEARCH_SUMMARY.length) }), items: linked };
  }
  const blocks = text.split(/\n{2,}/).filter((block) => block.trim());
  // A single block is too little to tell a list of hits from ordinary prose.
  const items = blocks.length < 2 ? [] : blocks.flatMap(itemOfBlock);
  return items.length > 0 ? { items } : undefined;
}

/** As Riziro's own search writes them: a numbered link, and below it the excerpt. */
function linkedItems(text: string): WebSearchItem[] {
  // The excerpt must stand on the very next line, indented by three spaces; a link without one is
  // not matched.
  return [...text.matchAll(/^\d+\. \[(.*)\]\((\S*)\)\n {3}(.*)$/gm)].map(([, title = "", url = "", snippet = ""]) => ({
    title,
    url,
    snippet,
  }));
}

function itemOfRecord(entry: unknown): WebSearchItem[] {
  if (!isRecord(entry) || !(entry["title"] || entry["url"])) return [];
  // Takes the first key that holds a string, even an empty one: `url: ""` wins over a filled
  // `link`.
  const first = (...keys: string[]) => keys.map((key) => entry[key]).find((value) => typeof value === "string") ?? "";
  return [{ title: first("title"), url: first("url", "link"), snippet: first("snippet", "description", "content") }];
}

function itemOfBlock(block: string): WebSearchItem[] {
  const lines = block.split("\n").filter((line) => line.trim());
  const urlLine = lines.find((line) => /https?:\/\//.test(line));
  const titleLine = lines.find((line) => !/https?:\/\//.test(line));
  // A block needs both a line with a web address and one without, which serves as the title.
  if (!urlLine || !titleLine) return [];
  const rest = lines.filter((line) => line !== urlLine && line !== titleLine);
  const title = titleLine.replace(/^\d+\.\s*/, "").replaceAll("**", "");
  // The match can't be null, since `urlLine` was chosen by the same beginning. Remaining lines are
  // joined by blanks and cut at 200 characters.
  return [{ title, url: /https?:\/\/\S*/.exec(urlLine)![0], snippet: rest.join(" ").slice(0, 200) }];
}

const MOST_ROWS = 20;
const LONGEST_VALUE = 300;

/** A small, flat JSON object reads better as a table. */
export function parseKeyValueRows(text: string): [key: string, value: string][] | undefined {
  const json = parseJson(text);
  const entries = isRecord(json) ? Object.entries(json) : [];
  // Null passes and is shown as "null"; nested objects and arrays don't fit.
  const fits = ([, value]: [string, unknown]) =>
    (typeof value !== "object" || value === null) && String(value).length <= LONGEST_VALUE;
  // All or nothing: one nested value, one of 301 characters or a 21st entry rejects the whole
  // object.
  if (entries.length === 0 || entries.length > MOST_ROWS || !entries.every(fits)) return undefined;
  return entries.map(([key, value]) => [key, String(value)]);
}
