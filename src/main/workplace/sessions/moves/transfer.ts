/**
 * The files of one session on their way to another place. Its history is copied first, long texts before the log that
 * names them; then the list says the new place; then the rest follows and the old copies go. So the history always lies
 * where the list says, and each step can be repeated.
 */
import { createReadStream, existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { blobHashesIn, copyBlobs } from "@riziro/storage/blobs";
import { atomicWriteFile, fileStamp } from "@riziro/storage/files";
import { contextUsagePathOf } from "@riziro/storage/sessions";
import { removePath, type SessionDataRows } from "../session-data";
import type { SessionFiles, SessionPlace } from "../interface";
import { isStateName, PROJECT_MIRROR, type LogFiles } from "../log-files";
import type { Workspaces } from "../workspaces";
import { ignoring, moveEntries, removeIfEmpty } from "./move-entries";

export interface Transfer {
  title: string;
  from: SessionPlace;
  to: SessionPlace;
}

export interface TransferParts {
  sessionData: SessionDataRows;
  logFiles: LogFiles;
  workspaces: Pick<Workspaces, "get">;
}

export function stepsOf({ from, to }: Transfer, { sessionData, logFiles, workspaces }: TransferParts) {
  const leavesWorkspace = from.workspaceId !== to.workspaceId;
  const isProject = ({ workspaceId }: SessionPlace) => Boolean(workspaceId && workspaces.get(workspaceId)?.rootPath);
  const isState = (name: string) => isStateName(from.id, name);

  function ways(onMove: SessionFiles["onMove"]): { source: string; target: string }[] {
    // A workspace that is gone has no folder to take anything from.
    if (onMove === "work" && from.workspaceId && !workspaces.get(from.workspaceId)) return [];
    return sessionData.rows(onMove).flatMap(({ at }) => {
      const [source, target] = [at?.(from), at?.(to)];
      return source && target && source !== target ? { source, target } : [];
    });
  }

  return {
    /** What lies in the way at the new place, if anything does. */
    async obstacle(): Promise<string | undefined> {
      // A cache that was being written while the session left is nobody's data.
      const isCache = (name: string) => name.startsWith(basename(contextUsagePathOf(logFiles.logOf(to))));
      for (const { target } of ways("work")) {
        if ((await readdir(target).catch(ignoring("ENOENT")))?.some((name) => !isCache(name))) return target;
      }
      return ways("history").find(({ source, target }) => (leavesWorkspace || existsSync(source)) && existsSync(target))
        ?.target;
    },

    /** Differs when the history has grown. */
    stamp: () =>
      ways("history")
        .map(({ source }) => fileStamp(source))
        .join(),

    async copyHistory(): Promise<void> {
      await copyBlobs(await blobHashesIn(logFiles.logOf(from)), logFiles.blobsOf(from), logFiles.blobsOf(to));
      for (const { source, target } of ways("history")) {
        if (existsSync(source)) await atomicWriteFile(target, createReadStream(source));
      }
    },

    /** For a transfer that the list never heard of. A copy goes only while its original is there. */
    async takeBack(): Promise<void> {
      for (const { source, target } of ways("history")) {
        if (existsSync(source)) await removeWithSpares(target);
      }
      for (const { target } of ways("work")) await removeIfEmpty(target);
    },

    async finish(): Promise<void> {
      if (leavesWorkspace) {
        await sessionData.remove(from, ({ onMove }) => onMove === "runtime");
        if (logFiles.blobsOf(from) !== logFiles.blobsOf(to)) await sessionData.removeOwnTexts([from]);
      } else {
        for (const { source, target } of ways("runtime")) await moveEntries(source, target);
      }
      for (const { source, target } of ways("history")) if (existsSync(target)) await removePath(source);
      for (const { source, target } of ways("work")) {
        if (isProject(from)) await removeWithSpares(join(source, PROJECT_MIRROR));
        await moveEntries(source, target, {
          ...(isProject(from) && { stays: isState }),
          ...(isProject(to) && { isReserved: isState }),
        });
      }
    },
  };
}

/** With its backup, and with what a write that was cut off has left. */
async function removeWithSpares(path: string): Promise<void> {
  const names = (await readdir(dirname(path)).catch(ignoring("ENOENT"))) ?? [];
  const isSpare = (name: string) => name.startsWith(`${basename(path)}.`) && /\.(tmp|bak)$/.test(name);
  for (const name of names.filter(isSpare)) await removePath(join(dirname(path), name));
  await removePath(path);
}
