/** What this window is there for; null for one with the whole application. */
export const windowKind = (): string | null => new URLSearchParams(location.search).get("window");

export const isPlanningWindow = () => windowKind() === "planning";
