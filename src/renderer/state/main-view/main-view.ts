import { atom } from "jotai";
import { leaveEditsAtom } from "./unsaved-edits";

/** What fills the window beside the rail: the tabs with their conversations, or one of the pages of their own. */
export type MainView =
  | "conversations"
  | "planning-todos"
  | "planning-calendar"
  | "planning-automations"
  | "planning-goals"
  | "agent-skills"
  | "agent-memory"
  | "user-profile"
  | "user-profile-files";

const shownViewAtom = atom<MainView>("conversations");

/** Whatever opens a session sets it to "conversations". A page with unsaved edits asks before it goes. */
export const activeMainViewAtom = atom(
  (get) => get(shownViewAtom),
  (get, set, view: MainView) => {
    if (view !== get(shownViewAtom)) set(leaveEditsAtom, () => set(shownViewAtom, view));
  },
);

/** Which of an agent's capabilities their page shows. Stays through a change of workspace. */
export const capabilityDomainAtom = atom<"skills" | "presets" | "mcp">("skills");

/** Counts the changes that this page made to Skills, presets and MCP servers. Whoever shows them loads them again. */
export const capabilityRevisionAtom = atom(0);
