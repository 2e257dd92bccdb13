/**
 * What a window shows before its page has painted. Without a word from us that is the browser's own white. So the browser
 * gets the colour of our pages as its theme, and every window begins with an empty page of that colour.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { applicationIcon } from "../../icon";
import type { DevToolsPipe } from "./devtools-pipe";
import type { Preferences } from "./profile-preferences";

export type Tone = "light" | "dark";

/** What covers a page of each tone until it is ready, written like "#f6f4ee". */
export type WindowColours = Readonly<Record<Tone, string>>;

export interface FirstFrame {
  /** The tone that the browser must be told, because the system's own would be the other one. */
  readonly forced: Tone | undefined;
  readonly environment: NodeJS.ProcessEnv;
  readonly preferences: Preferences;
}

const themeName = "Riziro";

const dataFolder = (profileDirectory: string) => path.join(profileDirectory, "riziro", "share");
const toneFile = (profileDirectory: string) => path.join(profileDirectory, "riziro", "tone");

/** Prepares what the last windows looked like, for a browser that starts now. */
export function prepareFirstFrame(profileDirectory: string, colours: WindowColours): FirstFrame {
  const forced = readTone(profileDirectory);
  const isLinux = process.platform === "linux";
  return {
    forced,
    environment: isLinux && forced ? themeEnvironment(profileDirectory, forced, colours[forced]) : {},
    preferences: {
      // What `recolour` has put on during an earlier run comes off.
      extensions: { theme: { id: "", pack: "", ...(isLinux && { system_theme: forced ? 1 : 0 }) } },
      ...(!isLinux && { browser: { theme: { color_scheme2: forced ? { light: 1, dark: 2 }[forced] : 0 } } }),
    },
  };
}

/** Gives a browser that runs the colour in which its next windows are to begin. */
export async function recolour(
  pipe: DevToolsPipe,
  profileDirectory: string,
  tone: Tone,
  colours: WindowColours,
): Promise<void> {
  const colour = colours[tone].match(/[\da-f]{2}/gi)?.map((part) => parseInt(part, 16));
  const folder = path.join(profileDirectory, "riziro", `theme-${tone}`);
  mkdirSync(folder, { recursive: true });
  const theme = { colors: { ntp_background: colour, frame: colour, toolbar: colour } };
  writeFileSync(
    path.join(folder, "manifest.json"),
    JSON.stringify({ manifest_version: 3, name: themeName, version: "1", theme }),
  );
  await pipe.send("Extensions.loadUnpacked", { path: folder });
}

/** Keeps the tone for the next start when it is not the system's own. */
export function rememberTone(profileDirectory: string, tone: Tone, systemTone: Tone): void {
  try {
    if (tone === systemTone) rmSync(toneFile(profileDirectory), { force: true });
    else {
      mkdirSync(path.dirname(toneFile(profileDirectory)), { recursive: true });
      writeFileSync(toneFile(profileDirectory), tone);
    }
  } catch {
    // On a full disk the next start begins in the former colour.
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

/** The empty page that every window begins with. */
export function startPage(colours: WindowColours, tone: Tone | undefined): string {
  const style = tone
    ? `html { background: ${colours[tone]} }`
    : `html { background: ${colours.light} } @media (prefers-color-scheme: dark) { html { background: ${colours.dark} } }`;
  const icon = `data:image/png;base64,${Buffer.from(applicationIcon).toString("base64")}`;
  return `<!doctype html><title>Riziro</title><link rel="icon" href="${icon}"><style>${style}</style>`;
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
