import type { Page } from "playwright-core";
import type { Riziro } from "../frame/riziro";

/** A screen worth looking at, and how its user gets there from the main window. */
export interface Screen {
  name: string;
  show(page: Page, riziro: Riziro): Promise<Page | void>;
}

export const screens: Screen[] = [{ name: "main-window", show: async () => {} }];

export const sizes = [
  { width: 1400, height: 900 },
  { width: 800, height: 600 },
];
