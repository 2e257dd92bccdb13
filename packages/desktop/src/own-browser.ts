/** Means nothing to the browser; it tells later hosts whose browser this is. */
export const hostFlag = "--riziro-host=";

export const isOwnBrowser = (commandLine: string): boolean => `${commandLine} `.includes(`${hostFlag}${process.pid} `);
