import { basename, dirname, extname } from "node:path";
import type { FileGrants } from "../grants";
import page from "./file-page.html?raw";
import { preparePdfPage } from "./pdf-page";

/** Where a browser shows a local file: a web page as it is, any other file in a page of ours. */
export async function fileAddressOf(grants: FileGrants, path: string, theme: "light" | "dark"): Promise<string> {
  const kind = extname(path).toLowerCase();
  if (kind === ".html" || kind === ".htm") return grants.grantFileWithFolder(path, dirname(path));
  if (kind === ".pdf") {
    const viewer = await preparePdfPage(grants, path);
    if (viewer) return `${viewer}?${new URLSearchParams({ name: basename(path) })}`;
  }
  const query = new URLSearchParams({ name: basename(path), theme });
  return `${await grants.grantPage({ page, document: path })}?${query}`;
}

/** What the file is called that such an address shows. */
export function fileNameAt({ searchParams, pathname }: URL): string {
  const place = pathname.slice(pathname.lastIndexOf("/") + 1);
  try {
    return searchParams.get("name") ?? decodeURIComponent(place);
  } catch {
    return place; // a page has changed its own address
  }
}
