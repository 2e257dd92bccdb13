export { createMemoryDesktop, type MemoryDesktop, type MemoryDesktopOptions } from "./desktop";
export type { MemoryPage } from "./page";
export type { MemoryWindow } from "./window";
export type { MemoryHiddenPage } from "./hidden-pages";
