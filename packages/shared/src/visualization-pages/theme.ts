import { CHART_PALETTE, colourOf } from "../charts";

/** The style values that a visualization may use, by the names of their custom properties. */
export type VisualizationTheme = Readonly<Record<string, string>>;

const lightColours: VisualizationTheme = {
  "--background": "#ffffff",
  "--card": "#ffffff",
  "--popover": "#ffffff",
  "--muted": "#f0efeb",
  "--foreground": "#171717",
  "--muted-foreground": "#737373",
  "--border": "#e5e5e5",
  "--primary": "#3059ad",
  "--primary-foreground": "#ffffff",
  "--danger": "#b23127",
  "--success": "#1b6a49",
  "--warning": "#915108",
  ...Object.fromEntries(CHART_PALETTE.map((colour, index) => [`--chart-${index + 1}`, colour])),
};

export const defaultTheme: VisualizationTheme = { ...lightColours, "--radius": "8px", "color-scheme": "light" };
const themeNames = Object.keys(defaultTheme);

/** A value that cannot end the rule that it is written in. */
export const isStyleValue = (value: unknown): value is string =>
  typeof value === "string" && value.length <= 500 && /^[^;{}<>\\]+$/.test(value);

export const filterTheme = (theme: Readonly<Record<string, unknown>>): VisualizationTheme =>
  Object.fromEntries(
    themeNames.flatMap((name) => {
      const value = theme[name];
      return isStyleValue(value) ? [[name, value]] : [];
    }),
  );

/** A page's own values: its colours may be written in parts. */
export const themeFrom = (valueOf: (name: string) => string): VisualizationTheme =>
  filterTheme(
    Object.fromEntries(
      themeNames.map((name) => {
        const value = valueOf(name).trim();
        return [name, name in lightColours ? colourOf(value, defaultTheme[name]) : value || defaultTheme[name]];
      }),
    ),
  );

export const themeDeclarations = (theme: VisualizationTheme): string =>
  Object.entries(theme)
    .map(([name, value]) => `${name}:${value}`)
    .join(";");

const ownColours = /\b(?:background|color)[\w-]*\s*:/;
const anyName = themeNames.filter((name) => name.startsWith("--")).join("|");
const takesOurs = new RegExp(`var\\(\\s*(?:${anyName})\\b`);
const namesItsOwn = new RegExp(`(?:${anyName})\\s*:`);

/** What a page names itself stays as it says. */
export const themeFor = (html: string, theme: VisualizationTheme): VisualizationTheme =>
  Object.fromEntries(Object.entries(theme).filter(([name]) => !new RegExp(`${name}\\s*:`).test(html)));

/** Such a page counts on dark words on white, so among our colours some of it could not be read. */
export const bringsOwnColours = (html: string): boolean =>
  ownColours.test(html) && (!takesOurs.test(html) || namesItsOwn.test(html));
