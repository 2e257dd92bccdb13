/** What has to be opened here although it lies with a Core: a copy of it takes its place in the page's request. */
import { basename, normalize, posix, sep, win32 } from "node:path";
import { bringBeside } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import type { CoreFamilyName } from "@riziro/shared/core";
import { isCoreSessionId } from "@riziro/shared/core-target";
import { MAX_ATTACHMENT_SIZE } from "@riziro/shared/limits";
import type { ArgumentsOf, FileAccess, RequestName } from "@riziro/shared/messages";
import { askingFor, type PageAsking } from "../ask-core";
import { withOwnNames, type NamedCore } from "../names";
import type { CoreTargets } from "../selection";
import { placesOf } from "../wire/previews";
import type { RecentReadings } from "./recent-readings";
import { isFileName, type StagedFiles } from "./staged-files";

type Asking = Pick<PageAsking, "name" | "args" | "windowId">;

/** By family, how this desktop's own handler serves a Core's data. */
export type Borrowing = {
  readonly [Family in CoreFamilyName]?: (
    core: NamedCore,
    asking: Asking,
    handle: (args: readonly unknown[]) => unknown,
  ) => Promise<unknown>;
};

interface BorrowedFile {
  /** The request, with the copy in the place of the file. */
  args: readonly unknown[];
  /** Where the file lies on the Core. */
  source: string;
}

const MOST_NEIGHBOURS = 100;
const SHOWING_PAGES: readonly RequestName[] = [
  "file:resolve-html-preview-path",
  "agent:open-file-in-browser",
  "shell:system-open-file",
];

interface CoreFile {
  path: string;
  content: Buffer;
}
export type CoreReadings = RecentReadings<CoreFile | null>;

export const createBorrowing = (targets: CoreTargets, staged: StagedFiles, readings: CoreReadings): Borrowing => ({
  "copied-attachment": async (core, asking, handle) => handle(await borrowAttachment(targets, staged, core, asking)),
  async "copied-file"(core, asking, handle) {
    const borrowed = await borrowFile({ targets, staged, readings }, core, asking);
    if (!borrowed) return withoutFile(targets, asking);
    const answer = await handle(borrowed.args);
    if (!isRecord(answer)) return answer;
    return {
      ...answer,
      ...("resolvedPath" in answer && { resolvedPath: borrowed.source }),
      ...("path" in answer && { path: borrowed.source }),
      // The copy is not: what the person writes goes to the Core.
      ...(asking.name === "file:resolve-and-read" && !("omitted" in answer) && { isWritable: true }),
    };
  },
});

/** What is said of a file that the Core does not give. It may be a folder. */
async function withoutFile(targets: CoreTargets, { name, args, windowId }: Asking): Promise<unknown> {
  if (name === "file:resolve-and-read") return null;
  if (name !== "file:describe-path") throw new Error("这个文件在 Core 上读不到，或超过 100MB");
  const [path, access] = args as ArgumentsOf<"file:describe-path">;
  const { directories } = await askingFor(targets, windowId)("agent:check-paths-type", placesOf(path, access));
  return directories[0] ? { kind: "directory", path: directories[0] } : { kind: "missing" };
}

interface BorrowingParts {
  targets: CoreTargets;
  staged: StagedFiles;
  readings: CoreReadings;
}

async function borrowFile(
  { targets, staged, readings }: BorrowingParts,
  core: NamedCore,
  { name, args, windowId }: Asking,
): Promise<BorrowedFile | undefined> {
  const [first] = args;
  const access = args.findLast(isRecord) ?? {};
  const place = accessOf(access);
  const read = (path: unknown) =>
    readings.read(JSON.stringify([core.coreId, place, path]), async () => {
      const answer = await askingFor(targets, windowId)("file:read-binary-base64", path as string, place);
      return answer && { path: answer.resolvedPath, content: bytesOf(answer.dataUrl) };
    });

  const asked = isRecord(first) ? first.filePath : first;
  // The file's name tells which application opens it.
  const isNameEnough = name === "shell:get-default-app-for-file";
  const file = isNameEnough ? { path: String(asked), content: Buffer.from("\n") } : await read(asked);
  if (!file || file.content.length > MAX_ATTACHMENT_SIZE) return undefined;
  const filename = (file.path.includes("\\") ? win32 : posix).basename(file.path);
  const sessionId = typeof access.sessionId === "string" ? access.sessionId : "";
  const copy = await staged.stage(core.coreId, sessionId, isFileName(filename) ? filename : "文件", file.content);
  if (SHOWING_PAGES.includes(name) && /\.x?html?$/i.test(filename)) {
    await bringNeighbours(copy.filePath, file.content.toString("utf8"), async (path) => {
      const neighbour = await read(`${file.path.slice(0, -filename.length)}${path}`).catch(() => null);
      return neighbour?.content;
    });
  }
  const given = isRecord(first) ? { ...first, filePath: copy.filePath } : copy.filePath;
  // The copy is nobody's but the person's.
  return { args: [given, ...args.slice(1).map((each) => (isRecord(each) ? undefined : each))], source: file.path };
}

/** A file of a chat, or a picture that an agent was given. */
export async function borrowAttachment(
  targets: CoreTargets,
  staged: StagedFiles,
  core: NamedCore,
  { args, windowId }: Pick<Asking, "args" | "windowId">,
  filename = basename(String(withOwnNames(args[0], core))),
): Promise<readonly [copy: string, ...rest: unknown[]]> {
  const [path, ...rest] = args;
  const isSession = (value: unknown) => typeof value === "string" && isCoreSessionId(value);
  const ask = askingFor(targets, windowId);
  const content = Buffer.from(
    await ask("chat:read-attachment", path as string, rest.find(isSession) as string | undefined),
    "base64",
  );
  if (content.length === 0) throw new Error("Core附件没有内容");
  const copy = await staged.stage(core.coreId, "", isFileName(filename) ? filename : "附件", content);
  return [copy.filePath, ...rest.filter((value) => !isSession(value))];
}

/** The session's name is enough for the Core to find the file. */
function accessOf({ sessionId, workspaceSlug, candidateBasePaths, preflight }: Record<string, unknown>) {
  return { sessionId, workspaceSlug, candidateBasePaths, preflight } as FileAccess;
}

const bytesOf = (dataUrl: string) => Buffer.from(dataUrl.slice(dataUrl.indexOf(",") + 1), "base64");

/** What a page names beside itself: pictures, styles, scripts. */
async function bringNeighbours(
  copy: string,
  html: string,
  read: (path: string) => Promise<Uint8Array | undefined>,
): Promise<void> {
  const named = html.matchAll(/(?:src|href)\s*=\s*["']([^"'?#:]+)/gi);
  const paths = [...new Set(Array.from(named, ([, path]) => normalize(decodedPath(path!))))]
    .filter((path) => !path.startsWith("..") && !path.startsWith(sep) && !path.endsWith(sep) && path !== basename(copy))
    .slice(0, MOST_NEIGHBOURS);
  for (const path of paths) {
    const content = await read(path.split(sep).join("/"));
    if (content) await bringBeside(copy, path, content);
  }
}

function decodedPath(path: string): string {
  try {
    return decodeURIComponent(path.trim());
  } catch {
    return path.trim();
  }
}
