const steps = [0.25, 0.33, 0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5];

/** The next size in which a page can be read; the same one at either end. */
export const nextZoom = (factor: number, direction: 1 | -1) =>
  (direction > 0 ? steps.find((step) => step > factor + 0.001) : steps.findLast((step) => step < factor - 0.001)) ??
  factor;
