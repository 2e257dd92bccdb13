import { atom } from "jotai";

/** What fills the window beside the rail: the tabs with their conversations, or one of the pages of their own. */
export type MainView = "conversations" | "agent-skills" | "agent-memory" | "user-profile" | "user-profile-files";

/** Whatever opens a session sets it to "conversations". */
export const activeMainViewAtom = atom<MainView>("conversations");

/** Counts the changes that this page made to Skills, presets and MCP servers. Whoever shows them loads them again. */
export const capabilityRevisionAtom = atom(0);
