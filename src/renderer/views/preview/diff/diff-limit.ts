/** Of each side. Beyond it drawing the comparison would hold up the window. */
export const DIFF_MAX_LINES = 5000;

export const countLines = (text: string) => (text === "" ? 0 : text.split("\n").length);
