/** What the host refuses, so that a page can refuse it at once. Sizes are in bytes unless a name says otherwise. */

const KIB = 1024;
const MIB = 1024 * KIB;

/** One file that a user attaches to a message. */
export const MAX_ATTACHMENT_SIZE = 100 * MIB;

/** Pictures of an editor's content. */
export const SCREENSHOT_LIMITS = {
  MAX_ELEMENTS: 3_000,
  /** Of the content itself; checked by the page. */
  MAX_RAW_HTML_BYTES: 2 * MIB,
  /** Of the page that is drawn, with its styles and pictures; checked by the host. */
  MAX_HTML_BYTES: 12 * MIB,
  MAX_PIXELS: 100_000_000,
  MIN_WIDTH: 480,
  MAX_WIDTH: 1_600,
} as const;

/** Documents that an agent looks at. */
export const AGENT_PREVIEW_LIMITS = {
  maxFileBytes: 50 * MIB,
  maxPages: 80,
  maxImagesPerRequest: 80,
  maxPayloadBytes: 30 * MIB,
  maxTextChars: 50_000,
} as const;

/** Visualizations that an agent shows in a session. */
export const VISUALIZATION_LIMITS = {
  /** Of one revision. */
  maxHtmlBytes: 512 * KIB,
  maxObjects: 200,
  maxStateBytes: 16 * KIB,
  /** Alive at once in a page. */
  maxActiveInstances: 4,
  maxResultsPerSession: 128,
  /** All revisions of all visualizations of a session. */
  maxSessionStorageBytes: 64 * MIB,
  maxTitleChars: 120,
  maxSummaryChars: 2_000,
} as const;

/** Of a project in which no agent has worked for so long, a person can free the old versions of its files. */
export const UNUSED_HISTORY_DAYS = 30;

/** Chat messages keep their texts whole, whatever their length. */
export const CHAT_INLINE_PAYLOAD_MAX_LENGTH = Number.MAX_SAFE_INTEGER;
