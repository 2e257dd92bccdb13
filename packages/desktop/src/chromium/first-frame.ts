/**
 * What a window shows before its page has painted. Without a word from us that is the browser's own white, title and
 * icon. So a window begins with a page of our companion extension, which has the colour of our pages, and the frames
 * before that one get the colour from the browser's theme.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Preferences } from "./profile-preferences";

export type Tone = "light" | "dark";

/** What covers a page of each tone until it is ready. */
export type WindowColours = Readonly<Record<Tone, string>>;

export interface FirstFrame {
  /** The tone that the browser must be told, because the system's own would be the other one. */
  readonly forced: Tone | undefined;
  readonly environment: NodeJS.ProcessEnv;
  readonly preferences: Preferences;
}

/** Every window begins with this page of the companion. */
export const startPage = "start.html";
const themeName = "Riziro";

export const companionFolder = (profileDirectory: string) => path.join(profileDirectory, "riziro", "companion");
const dataFolder = (profileDirectory: string) => path.join(profileDirectory, "riziro", "share");
const toneFile = (profileDirectory: string) => path.join(profileDirectory, "riziro", "tone");

/** Prepares what the last windows looked like, for a browser that starts now. */
export function prepareFirstFrame(profileDirectory: string, colours: WindowColours): FirstFrame {
  const forced = readTone(profileDirectory);
  mkdirSync(companionFolder(profileDirectory), { recursive: true });
  writeStartPage(profileDirectory, colours, forced);
  const isLinux = process.platform === "linux";
  return {
    forced,
    environment: isLinux && forced ? themeEnvironment(profileDirectory, forced, colours[forced]) : {},
    preferences: isLinux
      ? { extensions: { theme: { system_theme: forced ? 1 : 0 } } }
      : { browser: { theme: { color_scheme2: forced ? { light: 1, dark: 2 }[forced] : 0 } } },
  };
}

/** Keeps the tone for the next window, and for the next start when it is not the system's own. */
export function rememberTone(profileDirectory: string, colours: WindowColours, tone: Tone, systemTone: Tone): void {
  try {
    writeStartPage(profileDirectory, colours, tone);
    if (tone === systemTone) rmSync(toneFile(profileDirectory), { force: true });
    else writeFileSync(toneFile(profileDirectory), tone);
  } catch {
    // On a full disk the next window begins in the former colour.
  }
}

function readTone(profileDirectory: string): Tone | undefined {
  try {
    const tone = readFileSync(toneFile(profileDirectory), "utf8");
    return tone === "dark" || tone === "light" ? tone : undefined;
  } catch {
    return undefined;
  }
}

function writeStartPage(profileDirectory: string, colours: WindowColours, tone: Tone | undefined): void {
  const style = tone
    ? `html { background: ${colours[tone]} }`
    : `html { background: ${colours.light} } @media (prefers-color-scheme: dark) { html { background: ${colours.dark} } }`;
  const page = `<!doctype html><title>Riziro</title><style>${style}</style>`;
  writeFileSync(path.join(companionFolder(profileDirectory), startPage), page);
}

/** On Linux the browser takes its colours from the desktop's widget theme, and such a theme is a small file. */
function themeEnvironment(profileDirectory: string, tone: Tone, colour: string): NodeJS.ProcessEnv {
  const share = dataFolder(profileDirectory);
  const suffix = tone === "dark" ? "-dark" : "";
  const bases = {
    "gtk-3.0": `/org/gtk/libgtk/theme/Adwaita/gtk-contained${suffix}.css`,
    "gtk-4.0": `/org/gtk/libgtk/theme/Default/Default-${tone}.css`,
  };
  for (const [version, base] of Object.entries(bases)) {
    const folder = path.join(share, "themes", themeName, version);
    mkdirSync(folder, { recursive: true });
    writeFileSync(
      path.join(folder, "gtk.css"),
      `@import url("resource://${base}");
@define-color theme_bg_color ${colour};
@define-color theme_base_color ${colour};
window, .background, .view, textview text { background-color: ${colour}; }
`,
    );
  }
  const others = process.env["XDG_DATA_DIRS"] || "/usr/local/share:/usr/share";
  return { GTK_THEME: themeName, XDG_DATA_DIRS: `${share}:${others}` };
}
