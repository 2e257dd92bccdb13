/** The file that a link's address names, without the place in it. A path on another machine names none. */
export function linkedFile(address: string): string | undefined {
  let path = address.replace(/[?#].*/, "").replace(/(:\d+)+$/, "");
  try {
    path = decodeURIComponent(path);
  } catch {
    // A "%" is then part of the name.
  }
  if (/^([\\/]{2}|[a-z][\w+.-]*:)/i.test(path)) return undefined;
  return /^[/.~]|\.[a-z\d]{1,8}$/i.test(path) ? path : undefined;
}
