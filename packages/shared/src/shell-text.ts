/** For POSIX shells: nothing in it is read as anything but text. */
export const shellText = (text: string): string => `'${text.replaceAll("'", String.raw`'\''`)}'`;
