/** A link's content is where it leads, and nobody ever follows one. */
import { readlinkSync, symlinkSync, type Stats } from "node:fs";
import { nameFromDisk, onDisk } from "./disk-names";

/** As git has it. */
export const LINK_MODE = 0o120000;

export const isLink = (version: object | null | undefined) => (version as { mode?: number } | null)?.mode === LINK_MODE;
export const modeOf = (stats: Stats) => (stats.isSymbolicLink() ? LINK_MODE : stats.mode & 0o777);

export const readLink = (path: string): Buffer => readlinkSync(onDisk(path), "buffer");
export const makeLink = (path: string, goal: Uint8Array) => symlinkSync(onDisk(nameFromDisk(goal)), onDisk(path));
