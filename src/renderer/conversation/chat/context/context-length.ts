import { remembered } from "../../../lib/remembered";

/** By conversation: how many earlier turns go to the model with a question. Who is not named sends all. */
export const contextLengthsAtom = remembered<Readonly<Record<string, number>>>(
  "riziro-chat-context-lengths",
  {},
  (stored) => typeof stored === "object" && stored !== null,
);
