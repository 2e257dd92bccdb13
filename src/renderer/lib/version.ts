declare const __VERSION__: string;

/** The version that this page was built for; host and pages are built together. */
export const version = __VERSION__;
