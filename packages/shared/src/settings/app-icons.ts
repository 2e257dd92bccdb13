/** The faces of the application's icon. The first is the usual one. */
export const APP_ICONS = [
  { id: "ink", label: "墨", ground: "#23252c", letter: "#f6f4ee" },
  { id: "paper", label: "纸", ground: "#f6f4ee", letter: "#23252c" },
  { id: "indigo", label: "靛", ground: "#2f55a4", letter: "#ffffff" },
  { id: "pine", label: "松", ground: "#1f6153", letter: "#f2f7f2" },
  { id: "vermilion", label: "朱", ground: "#b23a2a", letter: "#fdf5ea" },
] as const;

export type AppIcon = (typeof APP_ICONS)[number];

export const appIconOf = (id: unknown): AppIcon => APP_ICONS.find((icon) => icon.id === id) ?? APP_ICONS[0];
