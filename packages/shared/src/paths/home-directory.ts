/** People and models write "~" for the home directory. */
export const expandHomeDirectory = (path: string, homeDir: string): string =>
  path.replace(/^~(?=[\\/]|$)/, () => homeDir);
