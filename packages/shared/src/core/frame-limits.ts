const MEBIBYTE = 1024 * 1024;

/** Largest frame of JSON text, where a connection sets no limit of its own. */
export const JSON_FRAME_DEFAULT_MAX_BYTES = 100 * MEBIBYTE;
/** Largest frame between a Core and the program that runs its agents. */
export const CORE_EXECUTOR_MAX_FRAME_BYTES = 64 * MEBIBYTE;
