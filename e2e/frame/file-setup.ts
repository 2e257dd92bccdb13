/** A display for each test file: a window that opens on a shared one takes pointer and focus from a test beside it. */
import path from "node:path";
import { afterAll } from "vitest";
import { endDisplay, provideDisplay } from "./display";

await provideDisplay();
// Without graphics hardware the sheet over each start is costly to draw, unless whoever sits there wants no motion.
process.env.XDG_CONFIG_DIRS = [path.join(import.meta.dirname, "still-desktop"), "/etc/xdg"].join(":");
afterAll(endDisplay);
