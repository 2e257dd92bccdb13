export { createMemoryDesktop, type MemoryDesktop } from "./desktop";
export type { MemoryPage } from "./page";
export type { MemoryWindow } from "./window";
export type { MemoryHiddenPage } from "./hidden-pages";
