import type { SkinInfo } from "@riziro/shared/messages";
import type { ThemeMode } from "@riziro/shared/settings";

export type Tone = "dark" | "light";

/** What the theme needs to know of an installed skin. */
type Skin = Pick<SkinInfo, "id" | "tone">;

export interface ThemeChoice {
  mode: ThemeMode;
  /** With the mode "special" the id of a skin; "default" means none. */
  style: string;
}

export interface ThemeSurroundings {
  systemDark: boolean;
  /** Null until the list has been loaded. */
  skins: readonly Skin[] | null;
  /** Tone of the skin that was applied last. */
  lastSkinTone: Tone | null;
}

export function selectedSkinId({ mode, style }: ThemeChoice): string | null {
  return mode === "special" && style !== "default" ? style : null;
}

/** The tone that a skin's id tells, for a skin that nobody knows (yet). */
function skinToneOf(id: string): Tone {
  return id.endsWith("-light") ? "light" : "dark";
}

/** What the document shows: dark or light colours, and the skin whose styles apply. */
export function themeLook(choice: ThemeChoice, surroundings: ThemeSurroundings): { tone: Tone; skin: string | null } {
  const id = selectedSkinId(choice);
  if (id !== null) {
    const { skins, lastSkinTone } = surroundings;
    if (!skins) return { tone: lastSkinTone ?? skinToneOf(id), skin: id };
    const skin = skins.find((candidate) => candidate.id === id);
    return { tone: skin?.tone ?? skinToneOf(id), skin: skin ? id : null };
  }
  const isDark = choice.mode === "dark" || (choice.mode === "system" && surroundings.systemDark);
  return { tone: isDark ? "dark" : "light", skin: null };
}
