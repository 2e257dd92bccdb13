/**
 * The way to read a file that others may have put there: with a project, a package, a Skill. A pipe in its place would
 * keep the host waiting for ever, and a link to a device or a file of gigabytes would take its memory.
 */
import { closeSync, constants, fstatSync, lstatSync, openSync, statSync, type Stats } from "node:fs";
import { lstat, open, stat } from "node:fs/promises";
import { onDisk } from "./disk-names";
import { readBytes, readBytesAtOnce } from "./read-bytes";

interface PlainFileOptions {
  /** For a file that people link to another one. Where that leads is for the caller to judge. */
  followsLinks?: boolean;
}

const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;
const flagsFor = ({ followsLinks }: PlainFileOptions) => O_RDONLY | O_NONBLOCK | (followsLinks ? 0 : O_NOFOLLOW);

/** Fails as reading does, and where no plain file of that size stands. */
export function readPlainFileSync(path: string, mostBytes: number, options: PlainFileOptions = {}): Buffer {
  // Some devices already do something when they are opened.
  assertPlain(path, mostBytes, (options.followsLinks ? statSync : lstatSync)(onDisk(path)));
  const file = openSync(onDisk(path), flagsFor(options));
  try {
    return readBytesAtOnce(file, 0, assertPlain(path, mostBytes, fstatSync(file)));
  } finally {
    closeSync(file);
  }
}

export async function readPlainFile(path: string, mostBytes: number, options: PlainFileOptions = {}): Promise<Buffer> {
  assertPlain(path, mostBytes, await (options.followsLinks ? stat : lstat)(onDisk(path)));
  const file = await open(onDisk(path), flagsFor(options));
  try {
    return await readBytes(file, 0, assertPlain(path, mostBytes, await file.stat()));
  } finally {
    await file.close();
  }
}

function assertPlain(path: string, mostBytes: number, found: Stats): number {
  if (!found.isFile()) throw new Error(`不是普通文件: ${path}`);
  if (found.size > mostBytes) throw new Error(`文件过大: ${path}`);
  return found.size;
}
