import { constants } from "node:fs";

/** In front of a pipe the host would stand still. */
export const READ_ONLY = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

export const canRun = ({ mode }: { mode: bigint }): boolean => (mode & 0o100n) !== 0n;

interface Version {
  size: bigint;
  mtimeNs: bigint;
}
export const isChanged = (before: Version, after: Version): boolean =>
  before.size !== after.size || before.mtimeNs !== after.mtimeNs;
