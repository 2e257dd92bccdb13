import { atom } from "jotai";

/** What the settings dialog can do with a channel that is being edited, before it leaves it. */
export interface ChannelFormController {
  /** Work is under way that must end before the form can be left. */
  readonly busy: boolean;
  /** While somebody is asked what shall become of the changes, none of them is saved. */
  hold(isHeld: boolean): void;
  /** True when nothing is left to save; false when the user must stay and look. */
  flush(): Promise<boolean>;
  /** Drops what has not been saved. */
  discard(): void;
}

/** The channel editor holds something that would be lost, because it does not save it by itself. */
export const channelFormDirtyAtom = atom(false);

/** Null while no channel is being edited. */
export const channelFormControllerAtom = atom<ChannelFormController | null>(null);
