import { remembered } from "../../lib/remembered";

/** An agent's thoughts show opened, until the reader closes one. */
export const expandThinkingByDefaultAtom = remembered("riziro-expand-thinking", false);
