import type { ITheme } from "@xterm/xterm";
import type { Tone } from "../../state/theme/theme-rules";

/** The ground is transparent, so that the tab's own shows; its colour is what contrasts are reckoned from. */
export const terminalThemes: Readonly<Record<Tone, ITheme>> = {
  dark: {
    background: "rgba(0, 0, 0, 0)",
    foreground: "#e6e6e9",
    cursor: "#e6e6e9",
    selectionBackground: "#3f3f46",
  },
  light: {
    background: "rgba(255, 255, 255, 0)",
    foreground: "#27272a",
    cursor: "#27272a",
    cursorAccent: "#ffffff",
    selectionBackground: "#d4d4d8",
    black: "#27272a",
    red: "#b91c1c",
    green: "#15803d",
    yellow: "#92610a",
    blue: "#1d4ed8",
    magenta: "#a21caf",
    cyan: "#0e7490",
    white: "#71717a",
    brightBlack: "#71717a",
    brightRed: "#dc2626",
    brightGreen: "#16a34a",
    brightYellow: "#b45309",
    brightBlue: "#2563eb",
    brightMagenta: "#c026d3",
    brightCyan: "#0891b2",
    brightWhite: "#3f3f46",
  },
};
