const GAP = 6;
const [LEAST_TEXT, MOST_TEXT] = [34, 260];
const [LEAST_WINDOW, MOST_WINDOW] = [220, 540];
const SCREEN_MARGIN = 24;
/** So that the last line does not touch the border. */
const AIR = 8;

interface Measured {
  padding: number;
  header: number;
  hintBar: number;
  /** All of the text, also what is scrolled away. */
  text: number;
  screen: number;
}

/** The window is as high as its text, up to a limit; from there on the text scrolls. */
export function fitHeight({ padding, header, hintBar, text, screen }: Measured): {
  window: number;
  textLimit: number | undefined;
} {
  const content = Math.ceil(Math.max(LEAST_TEXT, text));
  const chrome = Math.ceil(padding + header + hintBar + 1);
  const most = Math.max(LEAST_WINDOW, Math.min(MOST_WINDOW, screen - SCREEN_MARGIN));
  const limit = Math.min(MOST_TEXT, Math.max(LEAST_TEXT, most - chrome - GAP));
  const isLimited = content > limit;
  const height = chrome + GAP + (isLimited ? limit : content + AIR);
  return { window: Math.ceil(height), textLimit: isLimited ? limit : undefined };
}
