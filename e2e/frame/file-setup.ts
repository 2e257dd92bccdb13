/** A display for each test file: a window that opens on a shared one takes pointer and focus from a test beside it. */
import { afterAll } from "vitest";
import { endDisplay, provideDisplay } from "./display";

await provideDisplay();
afterAll(endDisplay);
