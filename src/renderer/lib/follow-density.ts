/** Tells when the window has moved to another screen, or the person has changed the size of all. */
export function followDensity(changed: () => void): () => void {
  let density: MediaQueryList;
  function watch() {
    density = matchMedia(`(resolution: ${devicePixelRatio}dppx)`);
    density.addEventListener("change", next, { once: true });
  }
  function next() {
    watch();
    changed();
  }
  watch();
  return () => density.removeEventListener("change", next);
}
