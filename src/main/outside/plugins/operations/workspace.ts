/** Files of the workspaces that the person has allowed. Each is judged by its real place in the moment in which it is opened. */
import { createHash } from "node:crypto";
import { closeSync, constants, fstatSync, lstatSync, openSync, readdirSync, readSync } from "node:fs";
import { dirname, join } from "node:path";
import { decodeText, loadEncoder, type EncodeLike } from "@riziro/desktop/text-encoding";
import {
  atomicWriteFileSync,
  createFlushedFile,
  ensureFolder,
  fileStamp,
  PathOutsideError,
  resolveWithoutLinks,
} from "@riziro/storage/files";
import { messageOf } from "@riziro/shared";
import type { PluginWorkspaceFile } from "@riziro/shared/plugins";
import * as z from "zod";
import type { Grant } from "../grants";
import { normalizeScopePrefix } from "../packages";
import { change, id, writeMode } from "./inputs";
import type { OperationCall, OperationFamily } from "./operation";
import type { Person } from "./person";
import { failedBecause, PluginHostError } from "./plugin-host-error";

export interface WorkspacePorts {
  listWorkspaces(): readonly { id: string; name: string }[];
  /** Where the person's files lie. */
  folderOfWorkspace(id: string): string | undefined;
  /** What may be seen, and what may be changed. Each is good for a moment. */
  fileCheck(): Promise<(real: string) => boolean>;
  changeCheck(): Promise<(real: string) => boolean>;
  person: Pick<Person, "confirm">;
}

type Names = "workspace.list" | `workspace.files.${"list" | "read" | "write"}`;

/**
 * Counts bytes when a file is read or replaced, but the length of the string in the schema of a
 * write.
 */
const MOST_BYTES = 2 * 1024 * 1024;
/**
 * Files and folders count together.
 */
const MOST_FILES = 2000;
const DEEPEST = 10;

export function workspaceOperations(ports: WorkspacePorts): OperationFamily<Names> {
  /** Nothing may come between this and the use of the path. */
  async function open<Result>(
    workspaceId: string,
    path: string,
    use: (real: string, isOpen: (real: string) => boolean) => Result,
    check = ports.fileCheck,
  ): Promise<Result> {
    // The only wait comes first. From here to the end of `use` nothing else in this process gets a
    // turn, so `use` has to be synchronous: work that it left to a promise would run after the
    // path was judged.
    const isOpen = await check();
    const root = ports.folderOfWorkspace(workspaceId);
    if (!root) throw failedBecause("工作区不存在");
    let real: string;
    try {
      real = resolveWithoutLinks(root, path);
    } catch (error) {
      // A path that leads outside is a denial and is logged. Other errors mean that the folder
      // itself could not be reached, which is no matter of rights.
      if (!(error instanceof PathOutsideError)) throw failedBecause("工作区的文件夹打不开");
      console.warn("[插件] 拒绝工作区路径:", error.message);
      throw denied("插件未获准访问该资源路径");
    }
    if (!isOpen(real)) throw denied("插件未获准访问该资源路径");
    return use(real, isOpen);
  }

  return {
    "workspace.list": {
      permission: "workspaces.read",
      input: z.void(),
      run: (_, { grant }) => ({
        items: ports
          .listWorkspaces()
          .filter(({ id }) => grant.workspaceScopes.some(({ workspaceId }) => workspaceId === id))
          .map(({ id, name }) => ({ workspaceId: id, name })),
      }),
    },
    "workspace.files.list": {
      permission: "workspace.files.read",
      input: z.object({
        workspaceId: id,
        path: z.string().optional(),
        depth: z.int().min(1).max(DEEPEST).optional(),
      }),
      async run({ workspaceId, path, depth = 1 }, { grant }) {
        // Stays undefined when the whole workspace is listed. It is then opened as the root, and
        // the listed paths carry no prefix.
        const from = allowedPath(grant, workspaceId, path);
        const items = await open(workspaceId, from ?? "", (folder, isOpen) => filesIn(folder, from, depth, isOpen));
        // Made from paths, kinds and sizes. A file whose content changes but not its size leaves
        // this number as it was.
        return { revision: numberOf(JSON.stringify(items)), items };
      },
    },
    "workspace.files.read": {
      permission: "workspace.files.read",
      input: z.object({
        workspaceId: id,
        path: z.string(),
        maxBytes: z.int().min(1).max(MOST_BYTES).optional(),
      }),
      async run({ workspaceId, path, maxBytes = MOST_BYTES }, { grant }) {
        // `allowedPath` gives undefined only for a missing path, and the schema demands one.
        const place = allowedPath(grant, workspaceId, path)!;
        return { path: place, ...(await open(workspaceId, place, (real) => readPart(real, maxBytes))) };
      },
    },
    "workspace.files.write": {
      permission: "workspace.files.write",
      asksPerson: true,
      input: z.object({
        workspaceId: id,
        path: z.string(),
        content: z.string().max(MOST_BYTES),
        mode: writeMode,
        ...change,
      }),
      async run(input, call) {
        const { workspaceId, path, content, mode, expectedRevision } = input;
        const place = allowedPath(call.grant, workspaceId, path)!;
        // Hides the imported `change` inside this function. Each call judges the path anew and
        // compares the revision in the same stretch as `make`, so nothing in this process can
        // alter the file between them. It runs once before the question and once to write.
        const change = <Result>(make: (real: string) => Result) =>
          open(
            workspaceId,
            place,
            (real) => {
              assertAsSeen(real, mode, expectedRevision);
              return make(real);
            },
            ports.changeCheck,
          );
        // Before anybody is asked about something that cannot be.
        await change(() => {});
        await ports.person.confirm(call, "workspace.files.write", {
          ...input,
          deed: `${mode === "create" ? "新建" : "修改"}文件：${place}`,
          always: "新建和修改你授权给它的文件",
        });
        // Awaited before the second `change`, since nothing can be awaited within it.
        const encodeLike = await loadEncoder();
        call.signal.throwIfAborted();
        return change((real) => {
          // Done only in the second pass, so a refused write leaves no empty folders behind.
          ensureFolder(dirname(real));
          if (mode === "create") createFlushedFile(real, content, 0o644);
          else replace(real, content, encodeLike);
          // With this number the page can write again without reading the file first.
          return { path: place, revision: revisionOf(real) };
        });
      },
    },
  };
}

const denied = (message: string) => new PluginHostError("PLUGIN_PERMISSION_DENIED", message);

/** In a workspace that the person has allowed. */
export function scopesOf({ grant }: Pick<OperationCall, "grant">, workspaceId: string) {
  const scopes = grant.workspaceScopes.filter((scope) => scope.workspaceId === workspaceId);
  if (scopes.length === 0) throw denied("插件未获准访问该工作区");
  return scopes;
}

/** The path in its normal form. Whoever was allowed folders names one; whoever was allowed none sees only the whole. */
function allowedPath(grant: Grant, workspaceId: string, path: string | undefined): string | undefined {
  // A scope without prefixes becomes an empty list. That admits a call without a path, but adds
  // nothing to the comparison further down.
  const prefixes = scopesOf({ grant }, workspaceId).map((scope) => scope.prefixes ?? []);
  if (path === undefined) {
    if (prefixes.some((list) => list.length === 0)) return undefined;
    throw denied("插件必须指定已授权的资源前缀");
  }
  let normal: string;
  try {
    normal = normalizeScopePrefix(path.trim().replace(/^\.\//, ""));
  } catch (error) {
    throw new PluginHostError("PLUGIN_INVALID_ARGUMENT", messageOf(error));
  }
  // The slash keeps neighbours apart: `docs` admits `docs` and `docs/a.md`, but not
  // `docs-old/a.md`.
  if (prefixes.flat().some((prefix) => normal === prefix || normal.startsWith(`${prefix}/`))) return normal;
  throw denied("插件未获准访问该资源路径");
}

/** A number that tells versions apart. There is none yet at 0. */
export const numberOf = (text: string): number =>
  Number.parseInt(createHash("sha256").update(text).digest("hex").slice(0, 13), 16) + 1;
/**
 * 0 means that no file is there. `numberOf` cannot give it, because it adds 1 to 13 hex digits.
 * Those are 52 bits, so the sum still fits a number exactly.
 */
function revisionOf(real: string): number {
  const stamp = fileStamp(real);
  return stamp === undefined ? 0 : numberOf(stamp);
}

function assertAsSeen(real: string, mode: "create" | "replace", expectedRevision: number): void {
  const revision = revisionOf(real);
  // Existence is judged before the revision, so that the message names the real trouble. Creating
  // also needs an expected revision of 0: with 5 it passes here and fails at the next check.
  const isRight = mode === "create" ? revision === 0 : revision > 0;
  if (!isRight) throw failedBecause(mode === "create" ? "文件已存在" : "文件不存在");
  if (revision !== expectedRevision) throw failedBecause("文件已在别处改动，请重新读取");
}

/** What lies there now may be another file than the one that was judged, or a pipe that never ends. */
function openPlain(real: string): number {
  // Without O_NONBLOCK, opening a pipe that nobody writes to would block the process. O_NOFOLLOW
  // refuses a link as the last part of the path. Where a platform lacks a flag, 0 adds nothing.
  const file = openSync(real, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0) | (constants.O_NOFOLLOW ?? 0));
  const [opened, judged] = [fstatSync(file), lstatSync(real, { throwIfNoEntry: false })];
  // The inode ties the open file to what the path names now. On success the caller owns the
  // descriptor and must close it.
  if (opened.isFile() && opened.ino === judged?.ino) return file;
  closeSync(file);
  throw failedBecause("不是普通文件");
}

function readPart(real: string, maxBytes: number) {
  // Turns a missing file into a message for the plugin before `openSync` would throw its own
  // error.
  if (revisionOf(real) === 0) throw failedBecause("文件不存在");
  const file = openPlain(real);
  try {
    const { size } = fstatSync(file);
    // A file of 5 MB read with the default limit gives a buffer of 2 MB and `isTruncated`.
    const bytes = Buffer.alloc(Math.min(size, maxBytes));
    // Fewer bytes may arrive than were asked for. The unfilled rest of the buffer must not be
    // decoded as text.
    const decoded = decodeText(bytes.subarray(0, readSync(file, bytes, 0, bytes.length, 0)));
    if (!decoded) throw failedBecause("不是文本文件");
    return { content: decoded.text, revision: revisionOf(real), isTruncated: size > maxBytes };
  } finally {
    closeSync(file);
  }
}

/** In the encoding that the file has, so that other programs still know it. */
function replace(real: string, content: string, encodeLike: EncodeLike): void {
  const file = openPlain(real);
  try {
    const { size, mode } = fstatSync(file);
    // Nobody has read more of it, so what a page writes in its place would be the beginning.
    if (size > MOST_BYTES) throw failedBecause("文件超过 2 MB，不能修改");
    // The whole file is needed, first to find bytes that are no text anywhere in it, and then as
    // the sample whose encoding the new content takes.
    const start = Buffer.alloc(size);
    readSync(file, start, 0, start.length, 0);
    const decoded = decodeText(start);
    if (!decoded) throw failedBecause("不是文本文件");
    if (!decoded.isWhole) throw failedBecause("文件里有不属于任何文字的内容，写入会损坏它");
    // The mask keeps the permission bits and drops those for the file type.
    atomicWriteFileSync(real, encodeLike(start, content), mode & 0o777);
  } finally {
    closeSync(file);
  }
}

/** Links are left out: they may lead anywhere. */
function filesIn(
  folder: string,
  from: string | undefined,
  depth: number,
  isOpen: (real: string) => boolean,
): PluginWorkspaceFile[] {
  // `lstatSync` does not follow a link, so one in place of the folder fails as not being a folder.
  const place = lstatSync(folder, { throwIfNoEntry: false });
  if (!place?.isDirectory()) throw failedBecause(place ? "不是文件夹" : "文件夹不存在");
  const found: PluginWorkspaceFile[] = [];
  // Folders are taken in the order in which they were found, level by level. When the limit cuts
  // the list short, the upper levels are the ones that are there.
  const waiting = [{ folder, path: from ?? "", depth }];
  for (let next = waiting.shift(); next && found.length < MOST_FILES; next = waiting.shift()) {
    for (const entry of readdirSync(next.folder, { withFileTypes: true })) {
      const real = join(next.folder, entry.name);
      const path = next.path ? `${next.path}/${entry.name}` : entry.name;
      // A folder that is not open is never queued, so what lies in it stays out too. At the limit
      // the remaining entries are passed over without being added.
      if (found.length === MOST_FILES || !(entry.isFile() || entry.isDirectory()) || !isOpen(real)) continue;
      if (entry.isFile()) {
        // The file may vanish after the folder was read, and then its size is given as 0.
        found.push({ path, kind: "file", size: lstatSync(real, { throwIfNoEntry: false })?.size ?? 0 });
        continue;
      }
      found.push({ path, kind: "folder" });
      // With a depth of 2 a subfolder is queued with 1: its own entries are listed, but the
      // folders among them are not entered.
      if (next.depth > 1) waiting.push({ folder: real, path, depth: next.depth - 1 });
    }
  }
  return found;
}
