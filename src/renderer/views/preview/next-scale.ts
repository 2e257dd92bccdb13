const steps = [0.1, 0.15, 0.25, 0.33, 0.5, 0.67, 0.75, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5];

/** Of a page, for a press on the button. The last one stays as it is. */
export const nextScale = (scale: number, direction: "in" | "out"): number =>
  (direction === "in" ? steps.find((step) => step > scale * 1.01) : steps.findLast((step) => step < scale * 0.99)) ??
  scale;
