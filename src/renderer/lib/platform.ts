/** The system of the person's desktop, as `index.html` has found it out. */
export const platform = () => document.documentElement.dataset.platform;

export const isMac = (): boolean => platform() === "darwin";
export const isWindows = (): boolean => platform() === "win32";

export const systemNames: Readonly<Record<string, string>> = { win32: "Windows", darwin: "macOS", linux: "Linux" };
