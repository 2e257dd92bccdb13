import type { AppWindowRecord } from "./app-windows";

/** Tells when one of these pages is gone: closed, crashed or loaded anew. Then it knows nothing of what it was asked. */
export function watchPages(records: readonly AppWindowRecord[]): { gone: AbortSignal; end(): void } {
  const controller = new AbortController();
  const leave = () => controller.abort();
  const releases = records.flatMap(({ window, hasLoaded }) => {
    let isFirstLoad = !hasLoaded;
    return [
      window.on("closed", leave),
      window.on("crashed", leave),
      window.on("loaded", () => {
        if (!isFirstLoad) leave();
        isFirstLoad = false;
      }),
    ];
  });
  return { gone: controller.signal, end: () => releases.forEach((release) => release()) };
}
