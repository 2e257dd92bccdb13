/** `npm run bench -- [words of a title …]`: without words, every measurement. */
import { provideDisplay } from "../e2e/frame/display";
import { afterAYear } from "./after-a-year";
import { manyAbilitiesAsked } from "./agent-abilities";
import { memoryAfterManyRounds } from "./agent-memory";
import { eightStreams, firstLoad } from "./agent-streams";
import { lateRound, tenToolCalls } from "./agent-turn";
import { backupMeasurements } from "./backup";
import { browserActions } from "./browser-actions";
import { captures } from "./captures";
import { chatAppend } from "./chat-append";
import { firstWord, lastWord, longestFrame, slowFrames } from "./chat-reply";
import { coreChosen, firstWordFromCore } from "./core";
import { diskCleanup } from "./disk-cleanup";
import { fileSearch } from "./file-search";
import { hugeOutput } from "./huge-output";
import { lastPage } from "./last-page";
import { longConversationOpened, longSessionOpened } from "./long-conversation";
import { longFiles } from "./long-files";
import { manyConversationsShown, oldestFound, oldestScrolledTo } from "./many-conversations";
import { median, type Measurement } from "./measurement";
import { pdfFirstPage } from "./pdf-first-page";
import { fullMonth, idleMinute } from "./planning";
import { largeRoundTrip, smallRoundTrip } from "./round-trip";
import { sessionSearch } from "./session-search";
import { start, startWithPlugins } from "./start";
import { browserViewMeasurements } from "./browser-view";
import { terminalMeasurements } from "./terminal";
import { typingInLongDraft } from "./typing";
import { fullHouse } from "./workers";

/**
 * Measurements run and report in this order, whatever the order of the words given. One that is
 * missing here cannot be chosen.
 */
const measurements: Measurement[] = [
  start,
  startWithPlugins,
  ...afterAYear,
  smallRoundTrip,
  largeRoundTrip,
  lastPage,
  ...sessionSearch,
  ...fileSearch,
  chatAppend,
  manyConversationsShown,
  oldestFound,
  oldestScrolledTo,
  typingInLongDraft,
  firstWord,
  lastWord,
  slowFrames,
  longestFrame,
  ...firstWordFromCore,
  coreChosen,
  longConversationOpened,
  ...tenToolCalls,
  ...lateRound,
  ...manyAbilitiesAsked,
  ...memoryAfterManyRounds,
  longSessionOpened,
  ...eightStreams,
  ...firstLoad,
  ...fullHouse,
  ...captures,
  ...hugeOutput,
  ...terminalMeasurements,
  ...browserViewMeasurements,
  browserActions,
  ...backupMeasurements,
  pdfFirstPage,
  ...longFiles,
  fullMonth,
  idleMinute,
  diskCleanup,
];

/**
 * Skips the two entries that Node itself puts there and one more after them.
 */
const words = process.argv.slice(3);
/**
 * One matching word is enough, and upper and lower case must agree with the title.
 */
const chosen = measurements.filter(({ title }) => words.length === 0 || words.some((word) => title.includes(word)));
// Stops only when nothing at all was chosen; a word without a match beside one that has a match
// goes unmentioned.
if (chosen.length === 0) throw new Error(`没有这项测量。现有：${measurements.map(({ title }) => title).join("、")}`);

// The stores that prepare the measurements would tell of every conversation that they create.
console.info = () => {};
// Comes before the first measurement, since many of them open windows.
await provideDisplay();
// One at a time, so that they do not slow each other down. An error in one ends the whole run, and
// the rest are not measured.
for (const measurement of chosen) {
  const { ours, bare } = await measurement.run();
  // A single outlier hardly moves a median: of 10, 11 and 90 it is 11.
  const [ourTime, bareTime] = [median(ours), median(bare)];
  const { aim, unit = "毫秒" } = measurement;
  // An aim is either a fixed limit or a multiple of the bare time. With a factor of 1.5 and a bare
  // time of 40 ms, 60 ms still reaches it.
  const isReached = "atMostMs" in aim ? ourTime <= aim.atMostMs : ourTime <= aim.atMostTimesBare * bareTime;
  const aimText = "atMostMs" in aim ? `${aim.atMostMs} 毫秒` : `${aim.atMostTimesBare} 倍`;
  console.log(`${measurement.title}：${figure(ourTime, unit)}`);
  // The ratio is printed for both kinds of aim, though it decides nothing where the limit is in
  // milliseconds.
  console.log(`  ${(ourTime / bareTime).toFixed(2)} 倍于${measurement.bare}（${figure(bareTime, unit)}）`);
  // A missed aim is only shown: the loop goes on, and the exit code stays as it is.
  console.log(`  目标：不超过 ${aimText} ${isReached ? "✓" : "✗"}`);
}

/**
 * Small figures keep two decimals and others none: 3.14159 becomes 3.14, and 12.6 becomes 13.
 */
function figure(value: number, unit: string): string {
  return `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`;
}
