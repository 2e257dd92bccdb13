/** Makes a file, and is asked about in "自动审批", where `touch` and the like are not: a rewind takes back what those do. */
export const askedCommand = (file: string): string => `shuf -e 一 -o ${file}`;
