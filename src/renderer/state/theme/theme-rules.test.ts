/*
 * Checks the pure theme rule as a table: each row merges its few known facts over a blank
 * surrounding and compares the whole look, tone and skin together.
 */
import { expect, test } from "vitest";
import { themeLook, type ThemeChoice, type ThemeSurroundings } from "./theme-rules";

const ocean = { id: "ocean", tone: "light" } as const;
const nothingKnown: ThemeSurroundings = { systemDark: false, skins: null, lastSkinTone: null };

// Null skins and an empty list differ. With null, "ocean" stays selected and takes the last tone,
// light. With [] it counts as gone: the skin becomes null, the last tone is ignored, and the id,
// lacking the ending "-light", gives dark.
test.each<[string, ThemeChoice, Partial<ThemeSurroundings>, ReturnType<typeof themeLook>]>([
  ["light stays light", { mode: "light", style: "default" }, { systemDark: true }, { tone: "light", skin: null }],
  ["dark leaves the skin aside", { mode: "dark", style: "ocean" }, { skins: [ocean] }, { tone: "dark", skin: null }],
  [
    "system follows the system",
    { mode: "system", style: "default" },
    { systemDark: true },
    { tone: "dark", skin: null },
  ],
  ["no skin selected", { mode: "special", style: "default" }, { systemDark: true }, { tone: "light", skin: null }],
  ["a skin brings its tone", { mode: "special", style: "ocean" }, { skins: [ocean] }, { tone: "light", skin: "ocean" }],
  [
    "before the list: the last tone",
    { mode: "special", style: "ocean" },
    { lastSkinTone: "light" },
    { tone: "light", skin: "ocean" },
  ],
  ["before the list: the id", { mode: "special", style: "sea-light" }, {}, { tone: "light", skin: "sea-light" }],
  [
    "a skin that is gone",
    { mode: "special", style: "ocean" },
    { skins: [], lastSkinTone: "light" },
    { tone: "dark", skin: null },
  ],
])("%s", (_, choice, surroundings, look) => {
  expect(themeLook(choice, { ...nothingKnown, ...surroundings })).toEqual(look);
});
