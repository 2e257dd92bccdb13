/** The person has asked their system for less motion. Style sheets know it by themselves, scripts have to ask. */
export const isMotionReduced = (): boolean => matchMedia("(prefers-reduced-motion: reduce)").matches;

/** For scrolling that shows where it leads. */
export const gently = (): ScrollBehavior => (isMotionReduced() ? "instant" : "smooth");
