// The renderer computes shades from these, so they cannot be the page's variables.

/** Of a pie. */
const slices = (colours: string[]) => ({
  pieOpacity: "1",
  pieOuterStrokeWidth: "0px",
  ...Object.fromEntries(colours.map((colour, index) => [`pie${index + 1}`, colour])),
});

/**
 * The order of the slice colours matters: they become `pie1` to `pie6`. `pieStrokeColor` equals
 * `background`, so the borders of slices look like gaps; change the two together.
 */
export const darkColours = {
  background: "#0f172a",
  mainBkg: "#1e293b",
  primaryColor: "#1e293b",
  primaryTextColor: "#e2e8f0",
  primaryBorderColor: "#475569",
  nodeBorder: "#475569",
  actorBorder: "#475569",
  lineColor: "#94a3b8",
  textColor: "#e2e8f0",
  edgeLabelBackground: "#1e293b",
  clusterBkg: "transparent",
  clusterBorder: "#475569",
  actorLineColor: "#475569",
  noteBkgColor: "#334155",
  noteBorderColor: "#475569",
  pieStrokeColor: "#0f172a",
  ...slices(["#3b5f9e", "#2f7a68", "#94682c", "#8a4a62", "#62559c", "#566273"]),
};
/**
 * Typed after the dark set, so a named colour missing here fails to compile. The slice colours are
 * keyed at run time and escape that check: keep as many here as there, six in both.
 */
export const lightColours: typeof darkColours = {
  background: "#ffffff",
  mainBkg: "#f8fafc",
  primaryColor: "#f8fafc",
  primaryTextColor: "#0f172a",
  primaryBorderColor: "#cbd5e1",
  nodeBorder: "#94a3b8",
  actorBorder: "#94a3b8",
  lineColor: "#64748b",
  textColor: "#0f172a",
  edgeLabelBackground: "#ffffff",
  clusterBkg: "transparent",
  clusterBorder: "#cbd5e1",
  actorLineColor: "#cbd5e1",
  noteBkgColor: "#fdf6e3",
  noteBorderColor: "#e0d3a8",
  pieStrokeColor: "#ffffff",
  ...slices(["#a9c3ee", "#a5d8c8", "#f1d19c", "#eab4c4", "#c6bdee", "#c5ccd6"]),
};
