import type { WindowBootstrap } from "@riziro/shared/messages";
import { atom } from "jotai";

/** The kind of work that the window shows. */
export type AppMode = "chat";
export const appModeAtom = atom<AppMode>("chat");

/** What the middle of the window shows: the tabs, or one of the full pages that the sidebar opens. */
export type SidebarView = "conversations";
export const sidebarViewAtom = atom<SidebarView>("conversations");

export const currentConversationIdAtom = atom<string | null>(null);

/** What the host said of this window; null until the window has its first tabs. */
export const windowBootstrapAtom = atom<WindowBootstrap | null>(null);
