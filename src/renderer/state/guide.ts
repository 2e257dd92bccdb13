import { atom } from "jotai";

/** Set it to lead the person through the window, from one entry to the next. */
export const coachTourOpenAtom = atom(false);

/** Set it to show the welcome of the first start once more. */
export const onboardingReplayAtom = atom(false);
