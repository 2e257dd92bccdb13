import { Globe } from "lucide-react";
import { useMemo } from "react";
import { ExternalLink } from "../../lib/external-link";
import { MessageMarkdown } from "../markdown/message-markdown";
import { OutputCollapse } from "./output-collapse";
import { parseKeyValueRows, parseWebSearchResults } from "./read-result";

const plain = "font-mono text-caption wrap-anywhere whitespace-pre-wrap";

/** What a tool has answered, in the form that suits the tool. */
export function ToolResultView({ toolName, result, isError }: { toolName: string; result: string; isError: boolean }) {
  if (isError) return <pre className={`${plain} text-danger`}>{result}</pre>;
  switch (toolName) {
    case "web_search":
    case "WebSearch":
      return <WebSearchResultView result={result} />;
    case "WebFetch":
      return <WebFetchResultView result={result} />;
    default:
      return <GenericToolResultView result={result} />;
  }
}

function WebSearchResultView({ result }: { result: string }) {
  const found = useMemo(() => parseWebSearchResults(result), [result]);
  if (!found) return <OutputCollapse content={result} renderContent={(text) => <pre className={plain}>{text}</pre>} />;
  return (
    <div className="flex flex-col gap-2.5 text-control">
      {found.summary && <p className="wrap-anywhere">{found.summary}</p>}
      <p className="text-caption text-muted-foreground">{found.items.length} 条结果</p>
      <ol className="flex flex-col gap-2.5 empty:hidden">
        {found.items.map(({ title, url, snippet }, place) => (
          <li key={place} className="flex gap-2">
            <Globe aria-hidden className="mt-0.75 size-3.5 shrink-0 text-muted-foreground" />
            <div className="min-w-0 flex-1">
              <p className="-mx-1 truncate px-1 font-medium *:-outline-offset-1">
                <ExternalLink href={url}>{title || url}</ExternalLink>
              </p>
              {url && <p className="truncate font-mono text-caption text-muted-foreground">{url}</p>}
              {snippet && <p className="line-clamp-2 wrap-anywhere text-muted-foreground">{snippet}</p>}
            </div>
          </li>
        ))}
      </ol>
    </div>
  );
}

function WebFetchResultView({ result }: { result: string }) {
  return (
    <OutputCollapse
      content={result}
      threshold={5_000}
      previewLines={30}
      renderContent={(text) => <MessageMarkdown>{text}</MessageMarkdown>}
    />
  );
}

function GenericToolResultView({ result }: { result: string }) {
  const rows = useMemo(() => parseKeyValueRows(result), [result]);
  if (!rows) {
    return (
      <OutputCollapse
        content={result}
        foldByLines={false}
        renderContent={(text) => <pre className={`${plain} max-h-100 overflow-y-auto`}>{text}</pre>}
      />
    );
  }
  return (
    <table className="font-mono text-caption">
      <tbody>
        {rows.map(([key, value]) => (
          <tr key={key} className="align-top">
            <th scope="row" className="max-w-48 truncate py-0.5 pr-4 text-start font-normal text-muted-foreground">
              {key}
            </th>
            <td className="py-0.5 wrap-anywhere whitespace-pre-wrap">{value}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}
