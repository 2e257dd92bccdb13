import { layoutOf, type RootOwnership } from "@riziro/storage/root";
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
