/** A display for each test file: a window that opens on a shared one takes pointer and focus from a test beside it. */
import path from "node:path";
import { afterAll } from "vitest";
import { endDisplay, provideDisplay } from "./display";

await provideDisplay();
// Whoever sits there wants no motion. No graphics hardware draws it, and nobody looks.
process.env.XDG_CONFIG_DIRS = [path.join(import.meta.dirname, "still-desktop"), "/etc/xdg"].join(":");
afterAll(endDisplay);
