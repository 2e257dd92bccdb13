/** As the `ref` of what answers a click, and can lie far from the button that was clicked. */
export const bringIntoView = (element: HTMLElement | null) => void element?.scrollIntoView({ block: "center" });
