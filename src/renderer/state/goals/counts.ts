import { needsPerson } from "@riziro/shared/goals";
import { atom } from "jotai";
import { goalsAtom } from "./goals";

export const workingGoalCountAtom = atom(
  (get) => [...get(goalsAtom).values()].filter(({ status }) => status === "active" || status === "stopping").length,
);

/** Goals that go on when the person has answered, or has given them more. */
export const waitingGoalCountAtom = atom((get) => [...get(goalsAtom).values()].filter(needsPerson).length);
