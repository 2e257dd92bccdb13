import { rmSync, symlinkSync } from "node:fs";
import { createRootOwnership, layoutOf, type RootOwnership } from "@riziro/storage/root";
import type { Ground } from "../../src/main/ground";

const nobodyElse: RootOwnership = { isOurs: true, take() {}, giveUp() {}, otherOwner: () => undefined };

/** For a host in the process of a trial, where no second start comes. */
export const trialGround = (root: string, ownership = nobodyElse): Ground => ({
  layout: layoutOf(root),
  isPackaged: true,
  ownership,
  onSecondStart: () => () => {},
  release: async () => {},
});

/**
 * For a desktop beside a Core that works with its data in the same process. Whose data it is goes by processes, so this one
 * knows the folder by a name of its own.
 */
export function groundBesideCore(root: string): Ground {
  const own = `${root}-of-desktop`;
  rmSync(own, { force: true });
  symlinkSync(root, own, "junction");
  return trialGround(own, createRootOwnership(own));
}
