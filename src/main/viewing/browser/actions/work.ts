import type { BrowserTraceEntry } from "@riziro/shared/messages";
import type { LivePage } from "../page/live-page";
import type { PagePorts } from "../page/page-ports";
import type { SessionBrowser } from "../sessions/session-browser";
import type { BrowserTab } from "../sessions/tab";

export interface ActionPorts extends Pick<PagePorts, "checkAddress"> {
  /** The browser in which the agent works. */
  session(): SessionBrowser;
  /** Of a local file that the tab shows in a page of ours. */
  wordsIn(tab: BrowserTab): Promise<string | undefined>;
  /** What it throws is a sentence. */
  wordsOfPdf(pdf: Buffer): Promise<string>;
  /** Throws until the person knows what agents may do here. */
  assertRiskAcknowledged(): void;
}

/** Which page, and for how long. */
export interface Target {
  tabId?: string | undefined;
  signal: AbortSignal;
}

interface Work {
  page: LivePage;
  tab: BrowserTab;
  session: SessionBrowser;
  signal: AbortSignal;
}

export const MOST_SELECTOR = 1000;

/**
 * Nobody else works in a page while an action does, and it ends with the turn that wanted it. What the page wanted of the
 * person meanwhile, or since the last action, goes with its result.
 */
export function createWork(ports: ActionPorts, options?: { onlyReads: boolean }) {
  return async function work<Result extends object>(
    { tabId, signal }: Target,
    operation: (work: Work) => Promise<Result>,
  ) {
    const session = ports.session();
    ports.assertRiskAcknowledged();
    const tab = session.agentTab(tabId);
    const result = await tab.runForAgent((page, signal) => operation({ page, tab, session, signal }), signal, options);
    const { leftToPerson } = tab;
    tab.leftToPerson = undefined;
    const { note }: { note?: string } = result;
    return leftToPerson ? { ...result, note: [leftToPerson, note].filter(Boolean).join(" ") } : result;
  };
}

export type DoWork = ReturnType<typeof createWork>;

export const pageOfTab = ({ tabId, state: { url, title, loadError } }: BrowserTab) => ({
  tabId,
  url,
  title,
  ...(loadError && { loadError }),
});

/** What came of an action, for somebody who does not see the page. */
export function resultOf(tab: BrowserTab, status?: BrowserTraceEntry["status"], note?: string) {
  const { loading, dialog } = tab.state;
  return {
    ...pageOfTab(tab),
    loading,
    ...(status && { status }),
    ...(note && { note }),
    ...(dialog && { dialog: { type: dialog.type, message: dialog.message }, note: "网页正在等待用户回应。" }),
  };
}

export const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

export function checkedSelector(selector = "", purpose: string): string {
  const trimmed = selector.trim();
  if (trimmed.length > MOST_SELECTOR) throw new Error(`${purpose} selector 不能超过 1000 个字符。`);
  return trimmed;
}
