/** What windows ask is read through these forms. */
import { readThrough, type EveryField } from "@riziro/shared";
import type {
  BrowserDialogAnswer,
  BrowserFileRequest,
  BrowserFindRequest,
  BrowserPreviewTheme,
  BrowserTabRef,
} from "@riziro/shared/messages";
import * as z from "zod";

/**
 * An empty string fails, so an optional id has to be left out, not sent blank.
 */
const id = z.string().min(1).max(200);
/**
 * Only the length is checked here, not whether the text parses as a URL.
 */
const address = z.string().max(100_000);

export const sessionId = id;
const ofSession = z.object({ sessionId });
export const newPage = ofSession.extend({ url: address.optional() });
export const page = ofSession.extend({ tabId: id });
/** The one in front when none is named. */
export const pageOrFront = ofSession.extend({ tabId: id.optional() });
export const pageAndAddress = page.extend({ url: address });
/**
 * With exactOptional a key may be absent, but one that is present as undefined is refused. The
 * satisfies clause has the compiler hold these fields against the message type, without those that
 * page already brings.
 */
export const dialogAnswer = page.extend({
  dialogId: id,
  accept: z.boolean(),
  promptText: z.string().exactOptional(),
  login: z.object({ username: z.string().max(1000), password: z.string().max(1000) }).exactOptional(),
} satisfies EveryField<BrowserDialogAnswer, keyof BrowserTabRef>);
export const search = page.extend({
  query: z.string(),
  next: z.boolean().exactOptional(),
  forward: z.boolean().exactOptional(),
  matchCase: z.boolean().exactOptional(),
} satisfies EveryField<BrowserFindRequest, keyof BrowserTabRef>);
/**
 * NaN and Infinity are refused, as zod takes finite numbers only.
 */
export const zoom = page.extend({ zoomFactor: z.number() });
export const file = ofSession.extend({
  filePath: z.string().min(1),
  baseDir: z.string().exactOptional(),
  tabId: id.exactOptional(),
  isOnline: z.boolean().exactOptional(),
} satisfies EveryField<BrowserFileRequest, "sessionId">);
/**
 * Carries no session: the download is named by its id alone.
 */
export const downloadUse = z.object({ id, action: z.enum(["cancel", "open", "show"]) });
export const previewTheme = z.object({
  mode: z.enum(["light", "dark"]),
  tokens: z.record(z.string(), z.string()).exactOptional(),
} satisfies EveryField<BrowserPreviewTheme>);
/**
 * Each entry names its own session, so one list can span several. An empty list passes, while one
 * bad entry fails the whole.
 */
export const seenPages = z.array(page.extend({ ticket: z.string(), visible: z.boolean() }));

export const read = <Value>(form: z.ZodType<Value>, sent: unknown): Value =>
  readThrough(form, sent, "无效的浏览器请求");
