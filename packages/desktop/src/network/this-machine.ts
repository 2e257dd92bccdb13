const OWN_NAMES = /^(localhost|.+\.localhost|127(\.\d+){3}|0\.0\.0\.0|\[::1?\]|\[::ffff:7f[\da-f]{2}:[\da-f]+\])\.?$/;

/** Whether the address leads to the machine that we run on, wherever it is read. */
export function isOnThisMachine(url: string): boolean {
  return OWN_NAMES.test(URL.parse(url)?.hostname ?? "");
}
