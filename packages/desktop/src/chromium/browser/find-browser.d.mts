export interface Machine {
  platform?: string;
  environment?: Readonly<Record<string, string | undefined>>;
  /** On macOS: the person's own browser, as the path of its application. */
  ownBrowser?: () => string;
}

/** The browser's program, or a sentence for the user that says why there is none. */
export type FoundBrowser = { path: string; problem?: undefined } | { path?: undefined; problem: string };

export function findBrowser(machine?: Machine): FoundBrowser;
