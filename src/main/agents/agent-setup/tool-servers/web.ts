/** Searching and reading the web through the person's search service. */
import { defineAgentTool, textOutcome, type AgentTool } from "@riziro/agent-core/contract";
import * as z from "zod";
import type { WebSearch } from "../../../models/web-search";

/**
 * Both tools share this schema, and each adds its own description where it uses it. When the agent
 * names no depth, none is passed on.
 */
const depth = z.enum(["basic", "advanced"]).optional();
/**
 * The verb changes only what the agent reads about an entry. The entries are checked to be
 * strings, not to be domains.
 */
const domains = (verb: string) => z.array(z.string().describe(`Domain to ${verb}, for example example.com`)).optional();

/**
 * The schemas accept any string, also "" and "  ", so this is where blank input stops. " cats "
 * comes back as "cats", while "  " throws with the field's name in the message.
 */
function required(name: string, text: string): string {
  if (!text.trim()) throw new Error(`${name} 必填`);
  return text.trim();
}

export function createWebTools(web: Pick<WebSearch, "tavilySearch" | "tavilyExtract">): AgentTool[] {
  return [
    defineAgentTool({
      server: "web",
      name: "WebSearch",
      leaves: "nothing",
      knownAs: "WebSearch",
      description:
        "Search the web for up-to-date information through Riziro's Tavily integration. Use for current events, recent data, facts that may be stale, or when the user explicitly asks to search. Cite the URLs of your sources in the final answer.",
      // The default and the maximum are words for the agent. The schema checks types, and a number
      // goes on as it was given.
      input: () =>
        z.object({
          query: z
            .string()
            .describe(
              "Search query. Keep it concise and avoid including private local file contents, API keys, tokens, or secrets.",
            ),
          maxResults: z.number().optional().describe("Maximum number of results to return. Default 5, max 10."),
          searchDepth: depth.describe(
            "Search depth. Use basic by default; advanced costs more but may improve recall.",
          ),
          includeDomains: domains("include").describe("Optional allowlist of domains."),
          excludeDomains: domains("exclude").describe("Optional blocklist of domains."),
        }),
      // `query` stands after the spread, so the trimmed text replaces the raw one. `signal` goes
      // along so that the search can be cancelled with the call.
      run: async (input, { signal }) =>
        textOutcome(await web.tavilySearch({ ...input, query: required("query", input.query), signal })),
    }),
    defineAgentTool({
      server: "web",
      name: "WebFetch",
      leaves: "nothing",
      knownAs: "WebFetch",
      description:
        "Fetch and extract readable Markdown content from a URL through Riziro's Tavily integration. Use after WebSearch or when the user gives a URL and asks to inspect page content.",
      input: () =>
        z.object({
          url: z.string().describe("HTTP/HTTPS URL to fetch."),
          prompt: z
            .string()
            .optional()
            .describe("Optional extraction focus or question. Use when only part of a page is relevant."),
          extractDepth: depth.describe(
            "Extraction depth. Use basic by default; advanced may handle difficult pages better.",
          ),
          maxChars: z.number().optional().describe("Maximum characters returned to the model. Default 20000."),
        }),
      // As with the search, a blank `url` throws before any request is made, and the trimmed one
      // replaces what came in.
      run: async (input, { signal }) =>
        textOutcome(await web.tavilyExtract({ ...input, url: required("url", input.url), signal })),
    }),
  ];
}
